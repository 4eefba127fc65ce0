import { log } from './log';
import { matrixOf, scaling, translation } from './matrix';
import { measureSvgPathBBox, type PathData } from './path-data';
import { traceAlpha } from './trace';
import type { Rect } from './types';

export interface PaintedStrokeOptions {
  offset?: number;
  miter_limit?: number;
  join?: CanvasLineJoin;
  cap?: CanvasLineCap;
  dataSource: string;
}

const PIXELS_PER_UNIT = 8;
/**
 * In pixels. Up to this area, small offsets are painted finer. It is limited, as a tap that stops a machine has to wait for
 * the tracing.
 */
const FINE_AREA = 500_000;
/** Phones paint nothing on larger canvases and report no error. */
const LONGEST_SIDE = 4096;

/** Paints a stroke that covers the offset on both sides. Undefined if there is no canvas. */
export function getShotBySvgFromOffsetSync({
  offset = 2,
  miter_limit = 4,
  join = 'round',
  cap = 'round',
  dataSource,
}: PaintedStrokeOptions):
  | { canvas: OffscreenCanvas; bbox: Rect; strokeWidthScale: number; magnification: number }
  | undefined {
  const bbox = measureSvgPathBBox(dataSource);
  const strokeWidthScale = 2 * Math.abs(offset);
  const width = bbox.width + 2 * strokeWidthScale;
  const height = bbox.height + 2 * strokeWidthScale;
  const magnification = Math.min(
    PIXELS_PER_UNIT / Math.min(1, Math.abs(offset)),
    Math.max(PIXELS_PER_UNIT, Math.sqrt(FINE_AREA / (width * height))),
    LONGEST_SIDE / Math.max(width, height),
  );
  const canvas =
    typeof OffscreenCanvas === 'undefined'
      ? undefined
      : new OffscreenCanvas(Math.floor(width * magnification), Math.floor(height * magnification));
  const context = canvas?.getContext('2d');
  if (!canvas || !context) {
    log.warn('[getShotBySvgFromOffsetSync Sync] Failed to get 2D drawing context');
    return undefined;
  }
  context.scale(magnification, magnification);
  context.translate(strokeWidthScale - bbox.x, strokeWidthScale - bbox.y);
  context.lineWidth = strokeWidthScale;
  context.lineCap = cap;
  context.lineJoin = join;
  context.miterLimit = miter_limit;
  context.stroke(new Path2D(dataSource));
  return { canvas, bbox, strokeWidthScale, magnification };
}

/** The outline of a painted stroke, in the path's units. */
export function strokeTraceByPotrace(options: PaintedStrokeOptions): PathData | undefined {
  const shot = getShotBySvgFromOffsetSync(options);
  if (!shot) return undefined;
  const { canvas, bbox, strokeWidthScale, magnification } = shot;
  const pixels = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height);
  return traceAlpha(pixels).transform(
    matrixOf(scaling(1 / magnification), translation(bbox.x - strokeWidthScale, bbox.y - strokeWidthScale)),
  );
}
