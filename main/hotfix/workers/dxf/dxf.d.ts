declare module 'dxf' {
  export class Helper {
    constructor(text: string);
    readonly parsed: { header: { insUnits?: number } };
    /** In drawing units. */
    toSVG(): string;
  }
}
