import type { Point, Size } from '../geometry/types';
import type { HorizontalAlign, VerticalAlign } from '../vocab/layout';

/** The screen, and the parts of it that the host's bars cover, in pixels. */
export interface ScreenArea extends Size {
  offsetX: number;
  offsetY: number;
  offsetRight: number;
  offsetBottom: number;
}

/**
 * The place of the top-left corner of a box with this size. The outer alignments leave a margin: `ratio` times the size of
 * the screen.
 */
export function alignedPosition(
  screen: ScreenArea,
  horizontal: HorizontalAlign,
  vertical: VerticalAlign,
  { width, height }: Size,
  ratio: number,
): Point {
  const { offsetX, offsetY, offsetRight, offsetBottom } = screen;
  const marginX = screen.width * ratio;
  const marginY = screen.height * ratio;
  let x = screen.width - offsetRight - width - marginX;
  let y = screen.height - offsetBottom - marginY - height;
  if (horizontal === 'left') x = marginX + offsetX;
  if (horizontal === 'center') x = (screen.width - width - offsetX - offsetRight) / 2 + offsetX;
  if (vertical === 'top') y = marginY + offsetY;
  if (vertical === 'center') y = (screen.height - height - offsetY - offsetBottom) / 2 + offsetY;
  return { x, y };
}

/** The zoom at which the box fits. The margin ratio is subtracted once in total, not on each side. */
export function fitZoom(screen: ScreenArea, { width, height }: Size, ratio: number): number {
  return Math.min(fitWidthZoom(screen, width, ratio), fitHeightZoom(screen, height, ratio));
}

export function fitWidthZoom(
  { width, offsetX, offsetRight }: ScreenArea,
  size: number,
  ratio: number,
): number {
  return (width - width * ratio - offsetX - offsetRight) / size;
}

export function fitHeightZoom(
  { height, offsetY, offsetBottom }: ScreenArea,
  size: number,
  ratio: number,
): number {
  return (height - height * ratio - offsetY - offsetBottom) / size;
}

export interface ViewBounds {
  effectiveWidth: number;
  effectiveHeight: number;
  leftBound: number;
  topBound: number;
  rightBound: number;
  bottomBound: number;
}

/** The part of the world that isn't covered by bars. */
export function viewBounds(screen: ScreenArea, { x, y }: Point, zoom: number): ViewBounds {
  const effectiveWidth = screen.width - screen.offsetX - screen.offsetRight;
  const effectiveHeight = screen.height - screen.offsetY - screen.offsetBottom;
  const leftBound = (screen.offsetX - x) / zoom;
  const topBound = (screen.offsetY - y) / zoom;
  return {
    effectiveWidth,
    effectiveHeight,
    leftBound,
    topBound,
    rightBound: leftBound + effectiveWidth / zoom,
    bottomBound: topBound + effectiveHeight / zoom,
  };
}
