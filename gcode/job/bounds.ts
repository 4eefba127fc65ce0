import type {
  BoundingRect,
  Box,
  CanvasElement,
  ElementGroup,
  ParameterRecord,
  ProcessElement,
} from './types';

/** The rectangle around all boxes added; its edges are infinite until the first one. */
export class Bounds {
  private top = Number.POSITIVE_INFINITY;
  private left = Number.POSITIVE_INFINITY;
  private bottom = Number.NEGATIVE_INFINITY;
  private right = Number.NEGATIVE_INFINITY;

  static around(boxes: readonly Box[]): Bounds {
    const bounds = new Bounds();
    for (const box of boxes) bounds.add(box);
    return bounds;
  }

  add({ x, y, width, height }: Box): void {
    this.union([x, y, x + width, y + height]);
  }

  union([left, top, right, bottom]: EdgeList): void {
    this.top = Math.min(this.top, top);
    this.left = Math.min(this.left, left);
    this.bottom = Math.max(this.bottom, bottom);
    this.right = Math.max(this.right, right);
  }

  get rect(): BoundingRect {
    const { top, left, bottom, right } = this;
    return { top, left, bottom, right, width: right - left, height: bottom - top };
  }
}

/** Left, top, right, bottom. */
export type EdgeList = readonly [number, number, number, number];

export function boxOfRect({ left, top, width, height }: BoundingRect): Box {
  return { x: left, y: top, width, height };
}

export function rectOfBox({ x, y, width, height }: Box): BoundingRect {
  return { top: y, left: x, bottom: y + height, right: x + width, width, height };
}

/** Where a manifest element lies. Images have a size on the canvas besides their size in pixels. */
export function canvasBox({ x, y, width = 0, height = 0, cWidth, cHeight }: ProcessElement): Box {
  return { x, y, width: cWidth ?? width, height: cHeight ?? height };
}

export const isBitmap = (element: { type: string }) => element.type.toUpperCase() === 'BITMAP';

/** For these the head follows the line of a shape, even if that is filled. */
const LINE_TYPES: readonly unknown[] = ['VECTOR_CUTTING', 'VECTOR_ENGRAVING'];

/** Whether a path is burnt as an area. */
export const isArea = ({ isFill }: CanvasElement, { processingType }: ParameterRecord) =>
  Boolean(isFill) && !LINE_TYPES.includes(processingType);

/** Counts the elements of a job, and widens the boxes to contain them. */
export function calculateElementsCheckData(
  groups: readonly ElementGroup[],
  bounds: Bounds,
  bitmapBounds: Bounds,
) {
  let bitmapCount = 0;
  let vectorCount = 0;
  for (const { elementConfig, processingParams } of groups) {
    for (const element of elementConfig) {
      if (element.nonCanvas) continue;
      if (isBitmap(element) || isArea(element, processingParams)) {
        bitmapCount++;
        bounds.add(element);
        bitmapBounds.add(element);
      } else {
        vectorCount++;
        bounds.add(wobbleBoundary(element, processingParams));
      }
    }
  }
  return { bitmapCount, vectorCount };
}

/** A wobbling cut reaches half its diameter beyond the line. */
function wobbleBoundary({ x, y, width, height }: Box, params: ParameterRecord): Box {
  const isWobbling = params.wobbleEnable && params.processingType === 'VECTOR_CUTTING';
  const diameter = isWobbling ? Number(params.wobbleDiameter) : 0;
  return { x: x - diameter / 2, y: y - diameter / 2, width: width + diameter, height: height + diameter };
}
