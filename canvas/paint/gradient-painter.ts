import type { Texture } from 'pixi.js';
import { previewGraphics } from '../debug/preview-graphics';
import { matrixOf, scaling, translation } from '../geometry/matrix';
import type { Matrix, Rect } from '../geometry/types';
import type { DisplayStyle, Gradient } from '../vocab/display-style';
import { GradientType } from '../vocab/display-types';
import {
  addSpacedColorStops,
  colorWithAlpha,
  gradientTextureScale,
  strokeReach,
  toCanvasLinearGradient,
  toCanvasRadialGradient,
} from './gradient-geometry';

/** Developers set this to see every painted gradient on a page of its own. */
const isDebugging = globalThis.localStorage?.getItem('debugGradient') === 'true';

export interface GradientTexture {
  texture: Texture;
  /** Leads from the display's coordinates to the texture's pixels. */
  matrix: Matrix;
}

/**
 * Paints the fill's gradient onto the texture's canvas and resizes that. `extra` is applied to the display's points first.
 * Undefined without a gradient or a canvas.
 */
export function renderFillGradientTexture(
  { fill }: DisplayStyle,
  bounds: Rect,
  extra: Matrix | undefined,
  texture: Texture,
): GradientTexture | undefined {
  const scale = gradientTextureScale(bounds);
  const canvas = paint(fill?.gradient, bounds, scale, texture);
  if (!canvas) return undefined;
  const marginX = (canvas.width / scale - bounds.width) / 2;
  const marginY = (canvas.height / scale - bounds.height) / 2;
  return { texture, matrix: textureMatrix(bounds, marginX, marginY, scale, extra) };
}

/** The same for the stroke, which extends beyond the bounds. */
export function renderStrokeGradientTexture(
  { stroke }: DisplayStyle,
  bounds: Rect,
  extra: Matrix | undefined,
  texture: Texture,
): GradientTexture | undefined {
  const reach = stroke ? strokeReach(stroke) : 0;
  const scale = gradientTextureScale(bounds, reach);
  const canvas = paint(stroke?.gradient, bounds, scale, texture, reach);
  if (!canvas) return undefined;
  return { texture, matrix: textureMatrix(bounds, reach / 2, reach / 2, scale, extra) };
}

function textureMatrix(
  { x, y }: Rect,
  marginX: number,
  marginY: number,
  scale: number,
  extra?: Matrix,
): Matrix {
  const toPixels = [translation(marginX - x, marginY - y), scaling(scale)];
  return matrixOf(...(extra ? [extra, ...toPixels] : toPixels));
}

function paint(
  gradient: Gradient | undefined,
  bounds: Rect,
  scale: number,
  { source }: Texture,
  reach?: number,
): HTMLCanvasElement | undefined {
  const canvas = source.resource;
  if (!gradient || !(canvas instanceof HTMLCanvasElement)) return undefined;
  // Keeps the canvas in normal memory. On the graphics card it would be blank for good after the phone has taken the context
  // away.
  const context = canvas.getContext('2d', { willReadFrequently: true });
  if (!context) return undefined;
  const draw = gradient.type === GradientType.RADIAL ? drawRadial : drawLinear;
  draw(gradient, bounds, scale, context, reach);
  if (isDebugging) {
    const kind = gradient.type === GradientType.RADIAL ? 'Radial' : 'Linear';
    void previewGraphics(canvas, { title: `${reach === undefined ? 'Fill' : 'Stroke'} ${kind} Gradient` });
  }
  source.update();
  return canvas;
}

/** For fills, which have no `reach`, the picture is one pixel larger than the box, so that the colour covers its edges. */
function drawLinear(
  gradient: Gradient,
  bounds: Rect,
  scale: number,
  context: CanvasRenderingContext2D,
  reach?: number,
): void {
  const { canvas } = context;
  const width = (bounds.width + (reach ?? 0)) * scale;
  const height = (bounds.height + (reach ?? 0)) * scale;
  const spare = reach === undefined ? 1 : 0;
  // Setting the size also clears the canvas and resets its context.
  canvas.width = Math.ceil(width) + spare;
  canvas.height = Math.ceil(height) + spare;

  const { x1, y1, x2, y2 } = toCanvasLinearGradient(gradient, bounds);
  const toPixels = (value: number) => (value + (reach ?? 0) / 2) * scale;
  const fill = context.createLinearGradient(toPixels(x1), toPixels(y1), toPixels(x2), toPixels(y2));
  for (const { offset, color, alpha } of gradient.stops) {
    fill.addColorStop(offset, colorWithAlpha(color, alpha));
  }
  if (spare) context.scale(canvas.width / width, canvas.height / height);
  context.fillStyle = fill;
  context.fillRect(0, 0, canvas.width, canvas.height);
}

function drawRadial(
  gradient: Gradient,
  bounds: Rect,
  scale: number,
  context: CanvasRenderingContext2D,
  reach = 0,
): void {
  const { canvas } = context;
  canvas.width = Math.ceil((bounds.width + reach) * scale);
  canvas.height = Math.ceil((bounds.height + reach) * scale);
  const { cx, cy, r, matrix } = toCanvasRadialGradient(gradient, scale, bounds, reach);
  const fill = context.createRadialGradient(cx, cy, 0, cx, cy, r);
  const sorted = [...gradient.stops].sort((a, b) => a.offset - b.offset);
  addSpacedColorStops(fill, sorted, canvas);
  context.fillStyle = fill;
  // The whole picture is filled, even if the circle is small. The matrix set below only affects the colours.
  context.rect(0, 0, canvas.width, canvas.height);
  context.setTransform(...matrix);
  context.fill();
}
