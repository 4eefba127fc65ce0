import { chain, place, shift } from './plane';
import { choosePart, type Drawing, diceOf, type Pen, REORDERING, randomDrawing } from './random-shapes';

/** How an element is printed, in the words of the printer. */
export interface PrintPen extends Pen {
  type: string;
  customize: Record<string, unknown>;
}

export interface PrintDesign extends Drawing<PrintPen> {
  seed: number;
  isGarment: boolean;
  /** The shapes that are printed, if not all. */
  chosen?: string[];
  settings: {
    frameWidth: number;
    frameHeight: number;
    imagePrinting?: boolean | null;
    whiteInkLayer: string;
    inkMode?: string;
  };
}

/** In this mode, the user himself draws where each ink goes. */
export const SPOT_COLOURS = 'SPOT_COLOR_MODE';

/** What part of a shape's box each ink covers in that mode, from the left or from above. */
export const OWN_LAYERS: Record<string, { until: number; isAcross: boolean }> = {
  W: { until: 0.4, isAcross: true },
  C: { until: 0.7, isAcross: false },
  V: { until: 0.3, isAcross: false },
};

/** How far from its edge the plate holds a garment, in mm. Nothing may be printed there. */
export const GARMENT_MARGIN = 15;

/** For printers that print everything visible, also what is switched off for jobs. */
export function showIgnored({ shapes, steps }: PrintDesign): void {
  const hidden = steps.flatMap(({ kind, ids }) => (kind === 'hide' ? ids : []));
  for (const shape of shapes)
    if (shape.leftOut === 'ignored') shape.leftOut = hidden.includes(shape.id) ? 'hidden' : undefined;
}

/** The same design for the same seed. */
export function randomPrintDesign(seed: number, isGarment = false): PrintDesign {
  const roll = diceOf(seed);
  const frame = 200 + roll(130);
  const margin = isGarment ? GARMENT_MARGIN : 0;
  const pens = Array.from({ length: 2 + roll(3) }, (): PrintPen => {
    const draws = roll(3) === 0 ? 'photo' : 'area';
    const customize = {
      ...{ inkMode: ['WC', 'C', 'WCV', SPOT_COLOURS][roll(4)], 'inkLayer-1': 1 + roll(3) },
      // This value only has an effect on objects that turn.
      imageCorrection: roll(3) === 0,
      printThickness: 0.2 + roll(8) / 10,
    };
    const look = ['PRINT', 'PRINT', 'TEXTURE_PRINT', 'RELIEF_PRINT'][roll(4)];
    return { draws, type: `${draws === 'photo' ? 'BITMAP' : 'VECTOR'}_${look}`, customize };
  });
  const { shapes, steps } = randomDrawing(roll, { bed: frame - 2 * margin, pens, without: REORDERING });
  const inwards = shift(margin, margin);
  for (const shape of shapes) {
    shape.at = place(inwards, shape.at);
    shape.move = chain(shape.move, inwards);
  }
  const chosen = roll(4) === 0 ? choosePart(roll, shapes) : undefined;
  return {
    seed,
    isGarment,
    chosen,
    shapes,
    steps,
    settings: {
      ...{ frameWidth: frame, frameHeight: frame + roll(60), whiteInkLayer: 'fill' },
      ...(isGarment && { inkMode: ['WC', 'C'][roll(2)] }),
      imagePrinting: [true, false, undefined, null][roll(4)],
    },
  };
}
