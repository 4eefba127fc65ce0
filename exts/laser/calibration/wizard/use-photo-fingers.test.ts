/*
 * Checks usePhotoFingers() with made-up pointer events on a photo at rest.
 */
import { expect, test } from 'vitest';
import { usePhotoFingers } from './use-photo-fingers';

const finger = (pointerId: number, clientX: number, isPrimary = true) =>
  ({ pointerId, clientX, clientY: 0, isPrimary, currentTarget: { setPointerCapture() {} } }) as never;

test.each([
  ['a first finger moves the photo, though the end of the last one got lost', true, { zoom: 1, x: 40 }],
  ['a second finger enlarges it', false, { zoom: 1.2, x: 20 }],
])('%s', (_, isPrimary, { zoom, x }) => {
  const start = { zoom: 1, pan: { x: 0, y: 0 } };
  const { view, onDown, onMove } = usePhotoFingers({ start, side: 220, scale: 1 });
  onDown(finger(1, 0));
  onDown(finger(2, 100, isPrimary));
  // The finger goes 40 to the right: alone it pans the photo by all 40, beside another one by
  // half, 20, while their distance grows from 100 to 140.
  onMove(finger(2, 140, isPrimary));
  expect(view.value).toEqual({ zoom, pan: { x, y: 0 } });
});
