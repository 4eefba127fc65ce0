import { BED } from '../definition';
import type { Point } from '../device/motion';
import { type HeadInfo, isInkjetHead } from '../heads';

/** An area of the bed, in mm from its top left corner. */
export interface Area extends Point {
  width: number;
  height: number;
}
export type Size = Pick<Area, 'width' | 'height'>;

/** What one picture of the near camera shows. */
export const NEAR: Size = { width: 90, height: 120 };
/** The distance from one picture to the next. They overlap. */
export const STEP = { x: 60, y: 90 };
/** The distance from the camera to the head that carries it. */
const CAMERA_TO_HEAD: Point = { x: -74.2, y: 1.5 };
/** Here the head doesn't stand in the far camera's view. */
export const FAR_POSITION = { x: 217, y: 0, z: 0 };

/** How far each head reaches. The strong blue laser comes from two makers. */
const reach: Readonly<Record<string, Size>> = {
  laser_blue_10w: { width: 426, height: 320 },
  laser_blue_20w: { width: 426, height: 320 },
  laser_blue_40w: { width: 426, height: 308 },
  laser_blue_40w_vav: { width: 426, height: 312 },
  laser_red_3w: { width: 426, height: 310 },
  print: { width: 406, height: 308 },
};

/** The area that the head can reach. */
export function processableArea({ type = '', manufacture = '' }: HeadInfo): Size {
  const key = isInkjetHead(type) ? 'print' : type.toLowerCase();
  const make = manufacture.toLowerCase().includes('vav') ? `${key}_vav` : key;
  return [make, key].flatMap((name) => (Object.hasOwn(reach, name) ? [reach[name]!] : []))[0] ?? BED;
}

export const roundTenth = (value: number) => Math.round(value * 10) / 10;
const clamp = (value: number, least: number, most: number) => Math.min(Math.max(value, least), most);

/** Where the head has to stand for a picture with this top left corner. */
export const headTargetOf = ({ x, y }: Point): Point => ({
  x: roundTenth(x + NEAR.width / 2 + CAMERA_TO_HEAD.x),
  y: roundTenth(y + NEAR.height / 2 + CAMERA_TO_HEAD.y),
});
/** Only checks the left and upper border: to the right and below, `pullBack` moves the pictures inwards. */
export const isOutside = (point: Point) => {
  const { x, y } = headTargetOf(point);
  return !(x >= 0 && y >= 0);
};
/** Where the thickness of an area is measured: in its middle, or as near to that as the head gets. */
export const measuredPlace = (area: Area, { width, height }: Size): Point => ({
  x: Math.min(area.x + area.width / 2, Math.max(area.x, width)),
  y: Math.min(area.y + area.height / 2, Math.max(area.y, height)),
});

/** Moves a picture to the nearest place that the head can reach. */
export function pullBack({ x, y }: Point, { width, height }: Size): Point {
  const target = headTargetOf({ x: 0, y: 0 });
  return { x: roundTenth(Math.min(x, width - target.x)), y: roundTenth(Math.min(y, height - target.y)) };
}

export const fitsOnePhoto = ({ width, height }: Size) => width <= NEAR.width && height <= NEAR.height;

/** The place of a single picture that shows the whole area. */
export function centredPhoto({ x, y, width, height }: Area, reachable: Size): Point {
  const left = x + (width - NEAR.width) / 2;
  const top = y + (height - NEAR.height) / 2;
  const inside = { x: clamp(left, 32, BED.width - NEAR.width), y: clamp(top, 0, BED.height - NEAR.height) };
  return pullBack(inside, reachable);
}

export interface Cell extends Point {
  row: number;
  col: number;
}

/** The pictures that cover an area, in the order of the shortest way: every other row runs backwards. */
export function planGrid({ x, y, width, height }: Area, reachable: Size): Cell[] {
  const cols = width <= NEAR.width ? 1 : Math.ceil(width / STEP.x);
  const rows = height <= NEAR.height ? 1 : Math.ceil(height / STEP.y);
  return Array.from({ length: rows * cols }, (_, index) => {
    const row = Math.floor(index / cols);
    const at = index % cols;
    const col = row % 2 ? cols - 1 - at : at;
    return { row, col, ...pullBack({ x: x + STEP.x * col, y: y + STEP.y * row }, reachable) };
  });
}
