import type { Point } from '../geometry/types';
import { ViewStep } from './camera';
import type { CanvasViewport } from './viewport';

const LINE_PIXELS = 20;
const ZOOM_BASE = 1.01;
/**
 * In pixels. Limits the zoom of a single event, so that a notch of a mouse wheel has the same effect as a quick pinch on a
 * trackpad.
 */
const MOST_ZOOM_PIXELS = 24;
const END_DELAY = 150;

/** What the wheel does. With Ctrl, which browsers also report for a pinch on a trackpad, it zooms if `pinches` is set. */
export interface WheelMode {
  scrolls: boolean;
  pinches: boolean;
  zooms: boolean;
  /** In screen coordinates. By default this is the pointer's place. */
  center?: Point;
}

/** Whether the wheel scrolls an element above the surface, such as a list. */
function scrollsItself(element: Element, surroundings: Element): boolean {
  if (element === surroundings) return false;
  const { scrollHeight, clientHeight, scrollWidth, clientWidth, parentElement } = element;
  const isLonger = scrollHeight > clientHeight || scrollWidth > clientWidth;
  if (isLonger && /auto|scroll/.test(getComputedStyle(element).overflow)) return true;
  return !!parentElement && scrollsItself(parentElement, surroundings);
}

/**
 * Moves and zooms the view with the wheel and the trackpad. Works over the surface and, unless `wheelOnView` is set, over
 * the host's elements above it.
 */
export function followWheel(
  canvas: HTMLCanvasElement,
  view: CanvasViewport,
  wheelOnView = false,
): () => void {
  const isMeant = ({ target, clientX, clientY }: WheelEvent) => {
    if (target === canvas) return true;
    const { parentElement: surroundings } = canvas;
    if (wheelOnView || !(target instanceof Element) || !surroundings?.contains(target)) return false;
    const { left, right, top, bottom } = canvas.getBoundingClientRect();
    const isAbove = clientX >= left && clientX < right && clientY >= top && clientY < bottom;
    return isAbove && !scrollsItself(target, surroundings);
  };

  let ending: ReturnType<typeof setTimeout> | undefined;
  const reportEnd = (step: ViewStep) => {
    clearTimeout(ending);
    ending = setTimeout(() => view.report(step), END_DELAY);
  };

  const onWheel = (event: WheelEvent) => {
    if (!isMeant(event)) return;
    // Otherwise the page would zoom or go back.
    event.preventDefault();
    const { scrolls, pinches, zooms, center } = view.wheelMode;
    // Depending on its mode, an event counts pixels, lines or pages.
    const unit = [1, LINE_PIXELS, view.screenHeight][event.deltaMode] ?? 1;
    const deltaX = event.deltaX * unit;
    const deltaY = event.deltaY * unit;
    if (event.ctrlKey ? pinches : zooms) {
      const pixels = Math.max(-MOST_ZOOM_PIXELS, Math.min(MOST_ZOOM_PIXELS, deltaY));
      const { left, top } = canvas.getBoundingClientRect();
      const pointer = { x: event.clientX - left, y: event.clientY - top };
      view.zoomAt(view.zoom * ZOOM_BASE ** -pixels, center ?? pointer);
      reportEnd(ViewStep.ZOOMED_END);
      return;
    }
    if (event.ctrlKey || !scrolls) return;
    // With Shift the wheel scrolls sideways. Some browsers have already done this conversion.
    const isSideways = event.shiftKey && deltaX === 0;
    view.panBy(isSideways ? -deltaY : -deltaX, isSideways ? 0 : -deltaY);
    reportEnd(ViewStep.MOVED_END);
  };

  // Listens on the document, as the surface may be added to the page later, or moved.
  const { ownerDocument: page } = canvas;
  page.addEventListener('wheel', onWheel, { passive: false });
  return () => {
    clearTimeout(ending);
    page.removeEventListener('wheel', onWheel);
  };
}
