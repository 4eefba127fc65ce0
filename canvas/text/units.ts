/** Texts are laid out at this size, in points, whatever their own: that is in the scale of their display. */
export const REFERENCE_FONT_SIZE = 72;
const MM_PER_INCH = 25.4;
/** What a spacing of 1 is, as a part of the font size. */
export const SPACING_UNIT = 0.1;

export const ptToMM = (points: number): number => (points / 72) * MM_PER_INCH;
export const mmToPT = (millimetres: number): number => (millimetres / MM_PER_INCH) * 72;

/** The em at the reference size, in millimetres. */
export const REFERENCE_EM = ptToMM(REFERENCE_FONT_SIZE);

export function calSpaceByFontSize(fontSize: number, factor: number): number {
  return ptToMM(fontSize) * factor;
}
