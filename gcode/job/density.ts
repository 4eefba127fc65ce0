// Densities are in dots per centimetre.

/** The pixels of a length; only more than a tenth of a pixel left over makes one more. */
export function pixelCount(length: number, density: number): number {
  const exact = (length * density) / 10;
  const whole = Math.floor(exact);
  return Math.max(1, exact - whole > 0.1 ? whole + 1 : whole);
}

export interface Densities {
  density: number;
  densityY: number;
  dpi: number;
  dpiY: number;
}

/** An image's resolution: given in dots per inch in dot mode, as a density otherwise. */
export function densitiesOf(element: Record<string, unknown>): Densities {
  if (element.bitmapEngraveMode === 'dot') {
    const dpi = Number(Array.isArray(element.dpi) ? element.dpi[0] : element.dpi);
    const dpiY = Number(element.dpiY || dpi);
    return { density: dpi / 2.54, densityY: dpiY / 2.54, dpi, dpiY };
  }
  const density = Number(element.density);
  const densityY = Number(element.densityY || density);
  return { density, densityY, dpi: density * 2.54, dpiY: densityY * 2.54 };
}

/** For images whose settings contain no resolution. */
const DEFAULT_RESOLUTION = { dpi: 500, density: 100 };

/** Adds a resolution to settings without one: otherwise hardly a dot of the image would be burnt. */
export function withResolution<T extends Record<string, unknown>>(params: T): T {
  if (densitiesOf(params).density > 0) return params;
  const field = params.bitmapEngraveMode === 'dot' ? 'dpi' : 'density';
  return { ...params, [field]: DEFAULT_RESOLUTION[field] };
}
