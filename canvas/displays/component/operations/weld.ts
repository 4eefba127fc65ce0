import { BoolOp } from '../../../geometry/bool-op';
import type { Display } from '../../display';
import type { TextDisplay } from '../../text/text-display';
import { operation } from '../operation';
import { combine } from './bool';

const isText = (display: Display): display is TextDisplay => display.type === 'TEXT';

/** Merges the signs of all texts into one outline. */
export const textWeld = operation({ keepNonText: true }, (input, { keepNonText }) => {
  const signs = input.filter(isText).flatMap((text) => [...text.computedSVG]);
  const kept = keepNonText ? input.filter((display) => !isText(display)) : [];
  return [...kept, ...combine(signs, BoolOp.UNION)];
});

/** Keeps the texts as texts, but shows each as one merged outline. */
export const textWeldToText = operation({ keepNonText: true }, (input, { keepNonText }) => {
  for (const text of input.filter(isText)) {
    text._weldMode = 'sync';
    text.parseJSON({ style: { isWeld: true } });
  }
  return keepNonText ? input : input.filter(isText);
});
