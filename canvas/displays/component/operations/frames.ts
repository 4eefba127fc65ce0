/*
 * Puts frames around displays and packs displays into components. For every second display,
 * genBorderOfOddDisplays runs createBoundingContainer and passes the frame and the display on to
 * createKComponent. The new components are then interleaved with the displays that got no frame.
 */
import { isRecord } from '@/common/records';
import { interleaveLists } from '../../../components/wrap-layout';
import type { Display } from '../../display';
import { componentLog } from '../component-log';
import { displaysToRecords, makeDisplay, rectOfDisplays } from '../frame';
import { type OperationContext, operation, readParams } from '../operation';

const SIDES = { top: 0, right: 0, bottom: 0, left: 0 };
const BORDER_PADDING = 10;

/** Adds a rectangle around and below the displays. */
export const createBoundingContainer = operation(
  { padding: undefined as unknown, layerColor: '', layerTag: '', isFill: false, radius: 0 },
  (input, { padding, layerColor, layerTag, isFill, radius }) => {
    if (input.length === 0) return [];
    // Padding may be one number for all sides, also as text, or a record with single sides.
    // Anything that isn't a number counts as 0, and so does a side missing from the record.
    const all = Number(padding) || 0;
    const { top, right, bottom, left } = isRecord(padding)
      ? readParams(padding, SIDES)
      : { top: all, right: all, bottom: all, left: all };
    // With padding 10, a box of 100 by 40 at (20, 20) gets a frame of 120 by 60 at (10, 10).
    const { x, y, width, height } = rectOfDisplays(input);
    const frame = makeDisplay('RECT', {
      x: x - left,
      y: y - top,
      width: width + left + right,
      height: height + top + bottom,
      layerColor,
      layerTag,
      isFill,
      radius,
    });
    return [...frame, ...input];
  },
);

/** Makes one component of the displays. */
export function createKComponent(
  input: readonly Display[],
  context: OperationContext,
  { x = 0, y = 0, operations = [] as unknown[], isFill = false } = {},
): Display[] {
  if (input.length === 0) {
    componentLog.warn('[createKComponent] No input objects provided');
    return [];
  }
  const { width, height } = rectOfDisplays(input);
  // The component is built from records of the displays, so it holds new displays and not the
  // given ones.
  const template = displaysToRecords(input);
  const content = { template, operations, props: {}, meta: {}, variable: {} };
  return context.build([{ type: 'COMPONENT', offsetX: x, offsetY: y, width, height, isFill, ...content }]);
}

/** Puts a frame around every second display. */
export const genBorderOfOddDisplays = operation({ circleRadius: 0 }, (input, { circleRadius }, context) => {
  // Positions count from 0: of five displays, those at 1 and 3 get a frame.
  const isOdd = (_: Display, at: number) => at % 2 === 1;
  const framed = input.filter(isOdd).flatMap((display) => {
    const border = { padding: BORDER_PADDING, radius: circleRadius };
    return createKComponent(context.run('createBoundingContainer', [display], border), context);
  });
  return interleaveLists(
    input.filter((display, at) => !isOdd(display, at)),
    framed,
  );
});
