/** The head's height at which it focuses on the bare plane, in mm. Homing ends there. */
export const PLANE_Z = 23.5;
/** The thickest material, in mm. */
const MOST_THICKNESS = 113;

const toTenth = (value: number) => Math.round(value * 10) / 10;

export function toNumber(value: unknown): number | undefined {
  const isReadable = typeof value === 'number' || (typeof value === 'string' && value.trim() !== '');
  const number = isReadable ? Number(value) : Number.NaN;
  return Number.isFinite(number) ? number : undefined;
}

export function clampThickness(value: unknown): number {
  const thickness = toNumber(value) ?? 0;
  return thickness <= 0 ? 0 : Math.min(toTenth(thickness), MOST_THICKNESS);
}

export const thicknessToZ = (thickness: unknown): number => toTenth(PLANE_Z + clampThickness(thickness));

export function zToThickness(z: unknown): number | undefined {
  const height = toNumber(z);
  return height === undefined ? undefined : clampThickness(height - PLANE_Z);
}
