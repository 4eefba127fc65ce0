declare module 'dxf' {
  export interface HelperEntity {
    type: string;
    /** The name of the block, for an insertion. */
    block?: string;
    rowCount?: number;
    columnCount?: number;
  }

  export class Helper {
    constructor(text: string);
    readonly parsed: {
      header: { insUnits?: number };
      blocks: { name: string; entities: HelperEntity[] }[];
      entities: HelperEntity[];
    };
    /** In drawing units. */
    toSVG(): string;
  }
}
