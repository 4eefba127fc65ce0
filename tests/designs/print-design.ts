import { type Drawing, diceOf, type Pen, randomDrawing } from './random-shapes';

/** How an element is printed, in the words of the printer. */
export interface PrintPen extends Pen {
  type: string;
  customize: Record<string, unknown>;
}

export interface PrintDesign extends Drawing<PrintPen> {
  seed: number;
  settings: {
    frameWidth: number;
    frameHeight: number;
    imagePrinting?: boolean | null;
    whiteInkLayer: string;
  };
}

/** The same design for the same seed. */
export function randomPrintDesign(seed: number): PrintDesign {
  const roll = diceOf(seed);
  const frame = 200 + roll(130);
  const pens = Array.from({ length: 2 + roll(3) }, (): PrintPen => {
    const draws = roll(3) === 0 ? 'photo' : 'area';
    const customize = { inkMode: ['WC', 'C'][roll(2)], 'inkLayer-1': 1 + roll(3) };
    return { draws, type: draws === 'photo' ? 'BITMAP_PRINT' : 'VECTOR_PRINT', customize };
  });
  const { shapes, steps } = randomDrawing(roll, { bed: frame, pens });
  for (const shape of shapes) shape.isIgnored = false;
  return {
    seed,
    shapes,
    // What is brought together lies in another order.
    steps: steps.filter(({ kind }) => kind !== 'group'),
    settings: {
      ...{ frameWidth: frame, frameHeight: frame, whiteInkLayer: 'fill' },
      imagePrinting: [true, false, undefined, null][roll(4)],
    },
  };
}
