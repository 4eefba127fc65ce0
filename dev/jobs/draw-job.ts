import { Bounds, boxOfRect } from '@/gcode/job/bounds';
import type { Box, CanvasElement } from '@/gcode/job/types';
import type { Stroke } from '@/sim/phone/kit/strokes';

const MARGIN = 5;
const GRID = 10;

/** A canvas on which one unit is a millimetre of the design. */
export interface Sheet {
  context: CanvasRenderingContext2D;
  box: Box;
  /** One pixel of the screen, in mm. */
  pixel: number;
}

/** Lays out the canvas so that all boxes are on it. */
export function openSheet(canvas: HTMLCanvasElement, boxes: readonly Box[]): Sheet {
  const { x, y, width, height } = boxOfRect(Bounds.around(boxes).rect);
  const box = { x: x - MARGIN, y: y - MARGIN, width: width + 2 * MARGIN, height: height + 2 * MARGIN };
  const scale = canvas.clientWidth / box.width;
  canvas.width = canvas.clientWidth * devicePixelRatio;
  canvas.height = box.height * scale * devicePixelRatio;
  const context = canvas.getContext('2d')!;
  context.scale(scale * devicePixelRatio, scale * devicePixelRatio);
  context.translate(-box.x, -box.y);
  context.lineJoin = 'round';
  return { context, box, pixel: 1 / scale };
}

/** A token of the component kit: a canvas knows no variables. */
const color = (token: string) =>
  getComputedStyle(document.documentElement).getPropertyValue(`--ovd-${token}`);

export function drawGrid({ context, box, pixel }: Sheet): void {
  const lines = new Path2D();
  for (let x = Math.ceil(box.x / GRID) * GRID; x < box.x + box.width; x += GRID) {
    lines.moveTo(x, box.y);
    lines.lineTo(x, box.y + box.height);
  }
  for (let y = Math.ceil(box.y / GRID) * GRID; y < box.y + box.height; y += GRID) {
    lines.moveTo(box.x, y);
    lines.lineTo(box.x + box.width, y);
  }
  context.lineWidth = pixel;
  context.strokeStyle = color('neutral-200');
  context.stroke(lines);
}

/** Paths as broad pale lines and areas: a program that follows them runs along their middle. */
export function drawDesign({ context, pixel }: Sheet, elements: readonly CanvasElement[]): void {
  context.lineWidth = 6 * pixel;
  context.strokeStyle = color('neutral-300');
  context.fillStyle = color('neutral-300');
  for (const { path, isFill, fillRule, imgData, oWidth, oHeight, x, y, width, height } of elements) {
    if (imgData) {
      const picture = new OffscreenCanvas(oWidth!, oHeight!);
      const pixels = new ImageData(imgData as Uint8ClampedArray<ArrayBuffer>, oWidth!, oHeight);
      picture.getContext('2d')!.putImageData(pixels, 0, 0);
      context.drawImage(picture, x, y, width, height);
    } else if (isFill) context.fill(new Path2D(path), fillRule as CanvasFillRule);
    else context.stroke(new Path2D(path));
  }
}

/** The stronger the laser, the stronger the colour. */
export function drawStrokes({ context, pixel }: Sheet, strokes: readonly Stroke[]): void {
  const paths = new Map<string, { path: Path2D; power: number; token: string }>();
  for (const { start, end, power, light } of strokes) {
    const token = light === 'blue' ? 'blue-50' : 'red-50';
    const key = token + power;
    let group = paths.get(key);
    if (!group) {
      group = { path: new Path2D(), power, token };
      paths.set(key, group);
    }
    group.path.moveTo(...start);
    group.path.lineTo(...end);
  }
  context.save();
  context.lineWidth = 1.5 * pixel;
  for (const { path, power, token } of paths.values()) {
    context.globalAlpha = 0.3 + (0.7 * power) / 1000;
    context.strokeStyle = color(token);
    context.stroke(path);
  }
  context.restore();
}
