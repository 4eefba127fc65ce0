import { assertTakesPixels } from '@/canvas/displays/bitmap/plain-canvas';
import type { Size } from '@/canvas/geometry/types';
import type { Place } from './kit-pictures';
import { newCanvas } from './print-images';

/** In mm. An axis without a length is unlimited. */
export interface Frame {
  /** Where the width begins, instead of at 0. */
  left?: number;
  width?: number;
  height?: number;
}

/** The part of a picture that is printed. */
export interface FrameCut {
  /** Where that part lies, in mm. */
  rect: Place;
  /** Cuts the part out of any picture of the same size. */
  cut(picture: HTMLCanvasElement): HTMLCanvasElement;
}

interface Share {
  from: number;
  until: number;
}

/** Sums of lengths don't hit whole pixels exactly. */
const TOLERANCE = 1e-6;

/** The part of an axis that is shown, in whole pixels. Without a limit that is all of it. */
function shareWithin(
  start: number,
  length: number,
  shown: number | undefined,
  pixels: number,
  first = 0,
): Share {
  if (!shown || !(shown > 0)) return { from: 0, until: pixels };
  const pixelAt = (mm: number) => ((mm - start) * pixels) / length;
  return {
    from: Math.max(Math.ceil(pixelAt(first) - TOLERANCE), 0),
    until: Math.min(Math.floor(pixelAt(first + shown) + TOLERANCE), pixels),
  };
}

const reachesAxis = (start: number, length: number, limit = 0) =>
  !(limit > 0) || (start < limit && start + length > 0);

/** Whether any part of the place lies within the frame. */
export const reachesFrame = ({ x, y, width, height }: Place, frame: Frame): boolean =>
  reachesAxis(x, width, frame.width) && reachesAxis(y, height, frame.height);

/** Cuts off what runs over the edge of the frame, as prints may be meant to do. Undefined when no pixel is left. */
export function cutToFrame(rect: Place, frame: Frame, { width, height }: Size): FrameCut | undefined {
  const x = shareWithin(rect.x, rect.width, frame.width, width, frame.left);
  const y = shareWithin(rect.y, rect.height, frame.height, height);
  const [across, down] = [x.until - x.from, y.until - y.from];
  if (across <= 0 || down <= 0) return undefined;
  if (across === width && down === height) return { rect, cut: (picture) => picture };
  const [mmAcross, mmDown] = [rect.width / width, rect.height / height];
  return {
    rect: {
      x: rect.x + x.from * mmAcross,
      y: rect.y + y.from * mmDown,
      width: across * mmAcross,
      height: down * mmDown,
    },
    cut(picture) {
      // A picture that is too large for a canvas is blank. The cut may make it small enough to be written, so it is checked
      // first.
      assertTakesPixels(picture);
      const { canvas, context } = newCanvas(across, down);
      context.drawImage(picture, -x.from, -y.from);
      return canvas;
    },
  };
}
