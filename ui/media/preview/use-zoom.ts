/*
 * Turns touches on an area into the scale and offset of a picture, given out as a style. `begin`
 * records the view and the fingers at the start of a gesture, and each move is worked out from
 * that record, so rounding does not add up. Both zooming and moving end in `place`, which keeps
 * the values within their limits and reports the scale. A sideways move at the edge is left to the
 * page around it.
 */
import { computed, type Ref, reactive, ref } from 'vue';
import { listenOn, stopEvent } from '../../foundation/dom-events';

interface Point {
  x: number;
  y: number;
}

const pointOf = ({ clientX, clientY }: Touch): Point => ({ x: clientX, y: clientY });
const middleOf = (a: Point, b: Point): Point => ({ x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 });
const clamp = (value: number, min: number, max: number) => Math.min(Math.max(value, min), max);

/** Two fingers zoom the picture, and one finger moves it, but not beyond its edges. */
export function useZoom(options: {
  area: Readonly<Ref<HTMLElement | undefined>>;
  /** The size of the picture without zoom. */
  content: () => { width: number; height: number };
  range: () => { min: number; max: number };
  isDisabled: () => boolean;
  onScale: (scale: number) => void;
  onZooming: (isZooming: boolean) => void;
}) {
  // `x` and `y` are screen pixels from the centre: `translate` stands before `scale` in the style,
  // so the offset is not scaled.
  const view = reactive({ scale: 1, x: 0, y: 0 });
  const isMoving = ref(false);
  let start: { view: typeof view; middle: Point; distance: number; fingers: number } | undefined;

  /** How far the picture can be moved until its edge is visible. */
  function reach(scale = view.scale): Point {
    const area = options.area.value;
    const { width, height } = options.content();
    // A picture and an area of 300 pixels at scale 2 give (600 - 300) / 2 = 150 pixels to each
    // side; at scale 1 it is 0.
    return {
      x: Math.max(0, (width * scale - (area?.clientWidth ?? 0)) / 2),
      y: Math.max(0, (height * scale - (area?.clientHeight ?? 0)) / 2),
    };
  }

  function place(scale: number, x: number, y: number): void {
    const { min, max } = options.range();
    const hasChanged = scale !== view.scale;
    view.scale = clamp(scale, min, max);
    // `reach` reads `view.scale`, so the new scale has to be set before.
    const limit = reach();
    view.x = clamp(x, -limit.x, limit.x);
    view.y = clamp(y, -limit.y, limit.y);
    if (hasChanged) options.onScale(view.scale);
  }

  /** Zooms so that the point of the picture at `at` stays in place. */
  function zoomAt(scale: number, at: Point, from = { ...view }, to = at): void {
    const box = options.area.value!.getBoundingClientRect();
    const centre = { x: box.left + box.width / 2, y: box.top + box.height / 2 };
    // Uses the limited scale, as `place` does, or the picture would drift once the limit is
    // reached. From scale 1 to 2, a point 50 pixels right of the centre gives 50 - 50 * 2 = -50
    // for `x`.
    const ratio = clamp(scale, options.range().min, options.range().max) / from.scale;
    place(
      scale,
      to.x - centre.x - (at.x - centre.x - from.x) * ratio,
      to.y - centre.y - (at.y - centre.y - from.y) * ratio,
    );
  }

  function begin(touches: TouchList): void {
    const [first, second] = [...touches].map(pointOf);
    if (!first) return;
    const distance = second ? Math.hypot(first.x - second.x, first.y - second.y) : 0;
    start = {
      view: { ...view },
      middle: second ? middleOf(first, second) : first,
      distance,
      fingers: touches.length,
    };
    if (second) options.onZooming(true);
  }

  /** If the finger moves the picture beyond its edge, the user wants the next page. */
  function leavesPage(moved: Point): boolean {
    const limit = reach().x;
    const isSideways = Math.abs(moved.x) > Math.abs(moved.y);
    return (
      isSideways &&
      Math.abs(start!.view.x) >= limit - 1 &&
      Math.sign(moved.x) === Math.sign(start!.view.x || moved.x)
    );
  }

  function onTouchMove(event: TouchEvent): void {
    if (!start || options.isDisabled()) return;
    // A finger was added or lifted, and the old middle and distance would make the picture jump.
    if (event.touches.length !== start.fingers) begin(event.touches);
    const [first, second] = [...event.touches].map(pointOf);
    // With one finger and no zoom, the event is left alone for swiping.
    if (!first || (!second && view.scale <= 1)) return;
    const middle = second ? middleOf(first, second) : first;
    const moved = { x: middle.x - start.middle.x, y: middle.y - start.middle.y };
    // This is decided only before the picture starts to move; after that, it stops at its edge.
    if (!second && !isMoving.value && leavesPage(moved)) return;
    stopEvent(event, true);
    isMoving.value = true;
    if (second) {
      // The distance is 0 if both fingers began at one point, and 1 avoids dividing by it.
      const ratio = Math.hypot(first.x - second.x, first.y - second.y) / (start.distance || 1);
      zoomAt(start.view.scale * ratio, start.middle, start.view, middle);
    } else {
      place(view.scale, start.view.x + moved.x, start.view.y + moved.y);
    }
  }

  function onTouchEnd(event: TouchEvent): void {
    if (event.touches.length > 0) {
      // The finger that remains after a pinch goes on moving the picture from here.
      begin(event.touches);
      return;
    }
    options.onZooming(false);
    start = undefined;
    isMoving.value = false;
    // The range may allow less than 1 during the pinch, but the picture does not stay that small.
    if (view.scale < 1) place(1, 0, 0);
  }

  const { area } = options;
  listenOn<TouchEvent>('touchstart', (event) => begin(event.touches), { target: area, passive: true });
  // The browser ignores `preventDefault` in a passive listener.
  listenOn('touchmove', onTouchMove, { target: area, passive: false });
  listenOn('touchend', onTouchEnd, { target: area });
  listenOn('touchcancel', onTouchEnd, { target: area });

  return {
    isMoving,
    scale: computed(() => view.scale),
    style: computed(() => ({
      transform: `translate(${view.x}px, ${view.y}px) scale(${view.scale})`,
      transitionDuration: isMoving.value ? '0s' : undefined,
    })),
    toggle(at: Point): void {
      if (view.scale === 1) zoomAt(2, at);
      else place(1, 0, 0);
    },
    reset: () => place(1, 0, 0),
  };
}
