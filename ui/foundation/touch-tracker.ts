import { reactive } from 'vue';

/** After this distance the direction of a touch is fixed. */
const DIRECTION_DISTANCE = 10;

/** Follows the first finger of a touch. */
export function touchTracker() {
  let startX = 0;
  let startY = 0;
  let direction: '' | 'vertical' | 'horizontal' = '';

  const tracker = reactive({
    deltaX: 0,
    deltaY: 0,
    offsetX: 0,
    offsetY: 0,
    reset() {
      tracker.deltaX = tracker.deltaY = tracker.offsetX = tracker.offsetY = 0;
      direction = '';
    },
    start(event: TouchEvent) {
      tracker.reset();
      startX = event.touches[0]!.clientX;
      startY = event.touches[0]!.clientY;
    },
    move(event: TouchEvent) {
      const touch = event.touches[0]!;
      tracker.deltaX = touch.clientX - startX;
      tracker.deltaY = touch.clientY - startY;
      tracker.offsetX = Math.abs(tracker.deltaX);
      tracker.offsetY = Math.abs(tracker.deltaY);
      if (!direction && Math.max(tracker.offsetX, tracker.offsetY) >= DIRECTION_DISTANCE) {
        direction = tracker.offsetX > tracker.offsetY ? 'horizontal' : 'vertical';
      }
    },
    isVertical: () => direction === 'vertical',
    isHorizontal: () => direction === 'horizontal',
  });
  return tracker;
}

interface TouchFollower {
  move?: (event: TouchEvent) => void;
  /** Also called when the system cancels the touch. */
  end: (event: TouchEvent) => void;
}

/**
 * Follows the touch that begins with `event` to its end. Listens on the element that was touched: if it is removed from the
 * page meanwhile, the events still go there, but no longer reach its parents.
 */
export function followTouch({ target }: TouchEvent, { move, end }: TouchFollower): void {
  const listening = new AbortController();
  const { signal } = listening;
  const finish = (event: Event) => {
    listening.abort();
    end(event as TouchEvent);
  };
  if (move) {
    const onMove = (event: Event) => move(event as TouchEvent);
    target!.addEventListener('touchmove', onMove, { passive: false, signal });
  }
  target!.addEventListener('touchend', finish, { signal });
  target!.addEventListener('touchcancel', finish, { signal });
}
