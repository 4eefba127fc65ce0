import type { Place } from './kit-pictures';
import { newCanvas } from './print-images';

interface Size {
  width?: number;
  height?: number;
}

/** What of a picture is printed. */
export interface FrameCut {
  /** Where it lies, in mm. */
  rect: Place;
  /** Of pictures of the same size. */
  cut(picture: HTMLCanvasElement): HTMLCanvasElement;
}

interface Share {
  from: number;
  until: number;
}

/** Sums of lengths don't hit whole pixels exactly. */
const TOLERANCE = 1e-6;

/** In whole pixels. Without a limit all of it. */
function shareWithin(start: number, length: number, limit: number | undefined, pixels: number): Share {
  if (!limit || !(limit > 0)) return { from: 0, until: pixels };
  const pixelAt = (mm: number) => ((mm - start) * pixels) / length;
  return {
    from: Math.max(Math.ceil(pixelAt(0) - TOLERANCE), 0),
    until: Math.min(Math.floor(pixelAt(limit) + TOLERANCE), pixels),
  };
}

/** Prints may be meant to run over the edge of their frame. Nothing for one that lies wholly beyond it. */
export function cutToFrame(
  rect: Place,
  frame: Size,
  { width, height }: Required<Size>,
): FrameCut | undefined {
  const x = shareWithin(rect.x, rect.width, frame.width, width);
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
      const { canvas, context } = newCanvas(across, down);
      context.drawImage(picture, -x.from, -y.from);
      return canvas;
    },
  };
}
