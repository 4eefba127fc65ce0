import type { Display } from '../../display';
import { operation } from '../operation';

/** One of several variants, by the name that the template gives it. */
export const select = operation({ shape: '' }, (input, { shape }) => {
  const isChosen = (display: Display & { selectTempId?: string }) => display.selectTempId === shape;
  const chosen = input.find(isChosen) ?? input[0];
  return chosen ? [chosen] : [];
});
