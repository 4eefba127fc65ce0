import { encode } from 'uqr';

export type ErrorCorrectionLevel = 'L' | 'M' | 'Q' | 'H';

const LEVELS: readonly string[] = ['L', 'M', 'Q', 'H'];

interface Module {
  column: number;
  row: number;
}

export interface QrSymbol {
  /** The number of modules on each side. */
  count: number;
  dark: readonly Module[];
}

/** Throws if the text is too long for a symbol of that level. */
export function qrSymbol(text: string, level: string): QrSymbol {
  if (!LEVELS.includes(level)) throw new RangeError(`Unknown error correction level "${level}"`);
  const { size, data } = encode(text, { ecc: level as ErrorCorrectionLevel, border: 0, boostEcc: false });
  const dark = data.flatMap((cells, row) =>
    cells.flatMap((isDark, column) => (isDark ? [{ column, row }] : [])),
  );
  return { count: size, dark };
}

/** The dark modules as an SVG path for a square with sides of `size`. */
export function symbolPath({ count, dark }: QrSymbol, size: number): string {
  const side = size / count;
  return dark.map(({ column, row }) => `M${column * side},${row * side}h${side}v${side}h-${side}z`).join('');
}

/** Neighbours overlap at their edges, as otherwise thin lines would be visible between them. */
export function drawSymbol(
  context: CanvasRenderingContext2D,
  { count, dark }: QrSymbol,
  color: string,
): void {
  const side = context.canvas.width / count;
  context.fillStyle = color;
  for (const { column, row } of dark) {
    const left = Math.floor(column * side);
    const top = Math.floor(row * side);
    context.fillRect(left, top, Math.ceil((column + 1) * side) - left, Math.ceil((row + 1) * side) - top);
  }
}
