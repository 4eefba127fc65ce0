import { degToRad, rotatePoint } from '@/canvas/geometry/points';
import type { DisplayJSON } from '@/canvas/vocab/display-json';
import { type FoundShape, findShapes } from './kernels/shape-finder';

export interface ShapeMatchRequest {
  displaysJSON: DisplayJSON[];
  options: {
    /** A point on the shape that carries the design, in the coordinates of the displays. */
    x: number;
    y: number;
    /** RGBA. */
    bitmap: ArrayLike<number>;
    w: number;
    h: number;
  };
}

/** Copies of the design: one list for each other shape that is similar to the marked one. */
export function getShapeMatchResult({ displaysJSON, options }: ShapeMatchRequest): DisplayJSON[][] {
  const { x, y, bitmap, w, h } = options;
  const placed: DisplayJSON[][] = [];
  try {
    const shapes = findShapes({ x, y }, { width: w, height: h, data: bitmap });
    for (const copies of placeOnShapes(displaysJSON, { x, y }, shapes)) placed.push(copies);
  } catch (error) {
    console.error('The shapes could not be matched:', error);
  }
  return placed;
}

/** `point` is the reference point of the design. The first shape is the one that already carries the design. */
export function* placeOnShapes(
  displays: DisplayJSON[],
  point: { x: number; y: number },
  [template, ...others]: FoundShape[],
): Generator<DisplayJSON[]> {
  if (!template) return;
  const fromCentre = { x: point.x - template.cx, y: point.y - template.cy };
  for (const { cx, cy, angle } of others) {
    const turn = degToRad(angle);
    const turned = rotatePoint(fromCentre, turn);
    const anchor = { x: turned.x + cx, y: turned.y + cy };
    const place = (x: number, y: number) => {
      const offset = rotatePoint({ x: x - point.x, y: y - point.y }, turn);
      return { x: offset.x + anchor.x, y: offset.y + anchor.y };
    };
    yield displays.map((display) => {
      const { x, y, offsetX = x, offsetY = y } = display;
      // A component is placed by its origin, all other displays by the corner of their box.
      const origin = place(offsetX, offsetY);
      return {
        ...structuredClone(display),
        ...place(x, y),
        offsetX: origin.x,
        offsetY: origin.y,
        angle: display.angle + angle,
      };
    });
  }
}
