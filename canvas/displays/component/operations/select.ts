import type { Display } from '../../display';
import { operation } from '../operation';

/** Picks one of several variants by its `selectTempId`, else the first one. */
export const select = operation({ shape: '' }, (input, { shape }) => {
  const isChosen = (display: Display & { selectTempId?: string }) => display.selectTempId === shape;
  const chosen = input.find(isChosen) ?? input[0];
  return chosen ? [chosen] : [];
});
