/** In points. All texts are laid out at this size. Their real size is in their display's scale. */
export const REFERENCE_FONT_SIZE = 72;
const MM_PER_INCH = 25.4;
/** A spacing of 1, as a fraction of the font size. */
export const SPACING_UNIT = 0.1;

export const ptToMM = (points: number): number => (points / 72) * MM_PER_INCH;
export const mmToPT = (millimetres: number): number => (millimetres / MM_PER_INCH) * 72;

/** The width of an em at the reference size, in millimetres. */
export const REFERENCE_EM = ptToMM(REFERENCE_FONT_SIZE);

export function calSpaceByFontSize(fontSize: number, factor: number): number {
  return ptToMM(fontSize) * factor;
}
