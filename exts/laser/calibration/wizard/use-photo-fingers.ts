import { ref } from 'vue';
import type { Place } from '../calibration-record';
import { type PhotoView, panned, pinched } from './photo-view';

interface PhotoFingers {
  start: PhotoView;
  side: number;
  /** Pixels of the page for each mm, without the zoom. */
  scale: number;
}

const placeOf = ({ clientX, clientY }: PointerEvent): Place => ({ x: clientX, y: clientY });

/** One finger moves the photo, two zoom it. */
export function usePhotoFingers({ start, side, scale }: PhotoFingers) {
  const view = ref(start);
  const fingers = new Map<number, Place>();

  const moveBy = (x: number, y: number) => {
    const { pan } = view.value;
    const to = { x: pan.x + x / scale, y: pan.y + y / scale };
    view.value = { ...view.value, pan: panned(view.value, to, side) };
  };

  function onDown(event: PointerEvent) {
    (event.currentTarget as Element).setPointerCapture(event.pointerId);
    // This is the first finger on the glass, so the end of an earlier press got lost.
    if (event.isPrimary) fingers.clear();
    fingers.set(event.pointerId, placeOf(event));
  }

  function onMove(event: PointerEvent) {
    const before = fingers.get(event.pointerId);
    if (!before) return;
    const now = placeOf(event);
    const other = [...fingers].find(([id]) => id !== event.pointerId)?.[1];
    fingers.set(event.pointerId, now);
    if (!other) return moveBy(now.x - before.x, now.y - before.y);
    const distance = (at: Place) => Math.hypot(at.x - other.x, at.y - other.y);
    if (distance(before)) {
      view.value = { ...view.value, zoom: pinched(view.value, distance(now) / distance(before)) };
    }
    // The middle between two fingers moves half as far as one of them.
    moveBy((now.x - before.x) / 2, (now.y - before.y) / 2);
  }

  const onUp = (event: PointerEvent) => fingers.delete(event.pointerId);

  return { view, onDown, onMove, onUp };
}
