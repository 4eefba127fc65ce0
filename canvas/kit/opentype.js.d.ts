// The package's own entry point can't be imported as a module in Node.
declare module 'opentype.js/dist/opentype.mjs' {
  export type DrawCommand =
    | { type: 'M' | 'L'; x: number; y: number }
    | { type: 'Q'; x1: number; y1: number; x: number; y: number }
    | { type: 'C'; x1: number; y1: number; x2: number; y2: number; x: number; y: number }
    | { type: 'Z' };

  export interface Glyph {
    index: number;
    advanceWidth?: number;
    getPath(x: number, y: number, fontSize: number): { commands: DrawCommand[] };
  }

  export interface Font {
    unitsPerEm: number;
    ascender: number;
    descender: number;
    tables: {
      hhea: { lineGap: number };
      os2?: { sCapHeight?: number; sxHeight?: number };
    };
    /** The glyph for a sign. If the font lacks it, its index is 0. */
    charToGlyph(sign: string): Glyph;
  }

  /** Reads TrueType, OpenType and WOFF, but not WOFF2. */
  export function parse(file: ArrayBuffer): Font;
}
