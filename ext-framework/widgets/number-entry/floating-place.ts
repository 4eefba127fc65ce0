export const KEYBOARD_ID = 'x-number-keyboard';

const WIDTH = 244;
const HEIGHT = 260;
const GAP = 10;
const BOTTOM_MARGIN = 8;

/** Places the keyboard below the element, or above it if there is no room. Their right edges are aligned. */
export function positionFloatingKeyboard(targetEle?: string): void {
  const keyboard = document.getElementById(KEYBOARD_ID);
  const target = targetEle && document.querySelector(targetEle);
  if (!keyboard || !target) return;
  const { top, bottom, right } = target.getBoundingClientRect();
  const height = keyboard.offsetHeight || HEIGHT;
  const isBelow = top + height < document.body.offsetHeight - BOTTOM_MARGIN;
  keyboard.style.left = `${right - WIDTH}px`;
  keyboard.style.top = `${isBelow ? bottom + GAP : top - GAP - height}px`;
}
