import type { Axis } from './axis';

const EDGE_ZONE = 50;

/** Scrolls the container while the pointer is near its start or its end. */
export function edgeScroller(options: {
  axis: () => Axis;
  container: () => HTMLElement | undefined;
  /** The position of the pointer along the axis. */
  pointer: () => number;
  speed: () => number;
  /** Called after every step. */
  onScroll: () => void;
}) {
  let frame = 0;

  function direction(): number {
    const box = options.container()?.getBoundingClientRect();
    if (!box) return 0;
    const { start, end } = options.axis();
    const fromStart = options.pointer() - box[start];
    const toEnd = box[end] - options.pointer();
    if (fromStart > 0 && fromStart < EDGE_ZONE) return -1;
    return toEnd > 0 && toEnd < EDGE_ZONE ? 1 : 0;
  }

  function step(): void {
    frame = 0;
    const towards = direction();
    if (towards === 0) return;
    options.container()![options.axis().scroll] += towards * options.speed();
    options.onScroll();
    frame = requestAnimationFrame(step);
  }

  return {
    isScrolling: () => frame !== 0,
    check(): void {
      frame ||= requestAnimationFrame(step);
    },
    stop(): void {
      cancelAnimationFrame(frame);
      frame = 0;
    },
  };
}
