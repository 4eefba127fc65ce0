declare module 'pathkit-wasm' {
  /** A value of one of the kit's own enumerations. */
  export interface KitEnum {
    readonly value: number;
  }

  /** A path in the kit's memory, which has to be freed with `delete`. Operations that fail return null. */
  export interface KitPath {
    copy(): KitPath;
    delete(): void;
    op(other: KitPath, operation: KitEnum): KitPath | null;
    simplify(): KitPath | null;
    stroke(options: KitStrokeOptions): KitPath | null;
    /** Nine numbers of a 3 × 3 matrix, row by row. */
    transform(...matrix: number[]): KitPath;
    setFillType(type: KitEnum): void;
    getFillType(): KitEnum;
    getBounds(): KitBox;
    computeTightBounds(): KitBox;
    toSVGString(): string;
    toCmds(): number[][];
  }

  export interface KitBox {
    fLeft: number;
    fTop: number;
    fRight: number;
    fBottom: number;
  }

  export interface KitStrokeOptions {
    width?: number;
    cap?: KitEnum;
    join?: KitEnum;
    miter_limit?: number;
  }

  export interface PathKit {
    PathOp: Record<'DIFFERENCE' | 'INTERSECT' | 'UNION' | 'XOR', KitEnum>;
    FillType: Record<'WINDING' | 'EVENODD', KitEnum>;
    StrokeCap: Record<'BUTT' | 'ROUND' | 'SQUARE', KitEnum>;
    StrokeJoin: Record<'MITER' | 'ROUND' | 'BEVEL', KitEnum>;
    HEAPF32: Float32Array;
    HEAPU8: Uint8Array;
    NewPath(): KitPath;
    FromSVGString(text: string): KitPath | null;
    _FromCmds(address: number, length: number): KitPath | null;
    _malloc(bytes: number): number;
    _free(address: number): void;
  }

  export default function init(options: {
    wasmBinary?: Uint8Array;
    locateFile?: (file: string) => string;
  }): Promise<PathKit>;
}
