import type { Point } from '../geometry/types';
import { ViewStep } from './camera';
import type { CanvasViewport } from './viewport';

const LINE_PIXELS = 20;
const ZOOM_BASE = 1.01;
/** One notch of a mouse's wheel counts as much as a quick pinch on a trackpad. */
const MOST_ZOOM_PIXELS = 24;
const END_DELAY = 150;

/** What the wheel does. With Control, which is also what a pinch on a trackpad sends, it zooms in any case. */
export interface WheelMode {
  scrolls: boolean;
  pinches: boolean;
  zooms: boolean;
  /** On the screen; under the pointer without it. */
  center?: Point;
}

/** A list above the surface keeps its wheel. */
function scrollsItself(element: Element, surroundings: Element): boolean {
  if (element === surroundings) return false;
  const { scrollHeight, clientHeight, scrollWidth, clientWidth, parentElement } = element;
  const isLonger = scrollHeight > clientHeight || scrollWidth > clientWidth;
  if (isLonger && /auto|scroll/.test(getComputedStyle(element).overflow)) return true;
  return !!parentElement && scrollsItself(parentElement, surroundings);
}

/**
 * The wheel and the trackpad move and zoom the view: over the surface, and unless `wheelOnView` is set also over what the
 * host has laid above it.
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
    // Else the page would zoom or go back.
    event.preventDefault();
    const { scrolls, pinches, zooms, center } = view.wheelMode;
    // By its mode an event counts pixels, lines or pages.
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
    // Where the browser hasn't done it already, Shift turns the wheel sideways.
    const isSideways = event.shiftKey && deltaX === 0;
    view.panBy(isSideways ? -deltaY : -deltaX, isSideways ? 0 : -deltaY);
    reportEnd(ViewStep.MOVED_END);
  };

  // The surface may be put into the page later, and elsewhere.
  const { ownerDocument: page } = canvas;
  page.addEventListener('wheel', onWheel, { passive: false });
  return () => {
    clearTimeout(ending);
    page.removeEventListener('wheel', onWheel);
  };
}
