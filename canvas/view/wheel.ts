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

/** The wheel and the trackpad move and zoom the view. */
export function followWheel(canvas: HTMLCanvasElement, view: CanvasViewport): () => void {
  let ending: ReturnType<typeof setTimeout> | undefined;
  const reportEnd = (step: ViewStep) => {
    clearTimeout(ending);
    ending = setTimeout(() => view.report(step), END_DELAY);
  };

  const onWheel = (event: WheelEvent) => {
    // Else the page would zoom or go back.
    event.preventDefault();
    const { scrolls, pinches, zooms, center } = view.wheelMode;
    // By its mode an event counts pixels, lines or pages.
    const unit = [1, LINE_PIXELS, view.screenHeight][event.deltaMode] ?? 1;
    const deltaX = event.deltaX * unit;
    const deltaY = event.deltaY * unit;
    if (event.ctrlKey ? pinches : zooms) {
      const pixels = Math.max(-MOST_ZOOM_PIXELS, Math.min(MOST_ZOOM_PIXELS, deltaY));
      view.zoomAt(view.zoom * ZOOM_BASE ** -pixels, center ?? { x: event.offsetX, y: event.offsetY });
      reportEnd(ViewStep.ZOOMED_END);
      return;
    }
    if (event.ctrlKey || !scrolls) return;
    // Where the browser hasn't done it already, Shift turns the wheel sideways.
    const isSideways = event.shiftKey && deltaX === 0;
    view.panBy(isSideways ? -deltaY : -deltaX, isSideways ? 0 : -deltaY);
    reportEnd(ViewStep.MOVED_END);
  };

  canvas.addEventListener('wheel', onWheel, { passive: false });
  return () => {
    clearTimeout(ending);
    canvas.removeEventListener('wheel', onWheel);
  };
}
