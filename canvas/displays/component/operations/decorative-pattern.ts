import { BoolOp } from '../../../geometry/bool-op';
import type { Display } from '../../display';
import { displaysToRecords, MARK_LOOK, makeDisplay, moveBy, rectOfDisplays, transformBy } from '../frame';
import { operation } from '../operation';
import { combine } from './bool';

const LARGEST_OFFSET = 10;

/**
 * Puts a circle at the top left corner of the first display's content, unites it with the second display and cuts the result
 * out of the first one.
 */
export const decorativePattern = operation({ circleRadius: 10 }, (input, { circleRadius }, context) => {
  const [first, second] = input;
  const target = first?.displays[0];
  if (!first || !second || !target) throw new Error('Two displays are needed, the first one with content');
  const circle = (size: number) =>
    makeDisplay('CIRCLE', { width: size, height: size, isFill: false, ...MARK_LOOK });
  const big = circle(2 * circleRadius);
  const small = circle(circleRadius);
  placeCirclesAtTopLeft([...big, ...small], cornerOf(first, target), 2 * circleRadius);
  const united = combine([...big, second], BoolOp.UNION);
  const copy = context.build(
    displaysToRecords(united).map((record) => ({ ...record, scale: { x: 1, y: 1 } })),
  );
  const cut = combine([first, ...copy], BoolOp.XOR);
  for (const display of cut) display.parseJSON({ isFill: true });
  return [...united, ...cut, ...small];
});

/** The box of a display inside of another one, in the coordinates around the outer one. */
function cornerOf(parent: Display, child: Display) {
  const [stand] = makeDisplay('RECT', { ...rectOfDisplays([child]) });
  parent.updateLocalTransform();
  transformBy(stand!, parent.localTransform);
  return rectOfDisplays([stand!]);
}

function placeCirclesAtTopLeft(circles: Display[], { x, y }: { x: number; y: number }, size: number): void {
  const offset = Math.min(size, LARGEST_OFFSET) / 2;
  for (const circle of circles) {
    const box = rectOfDisplays([circle]);
    moveBy(circle, x - offset - box.x - box.width / 2, y - offset - box.y - box.height / 2);
  }
}
