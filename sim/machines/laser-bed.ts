import { holes, PIXELS_PER_MM } from '../phone/kit/bed-marks';
import type { Pixels } from '../phone/kit/png';
import type { Workpiece } from './workpiece';

type Colour = readonly [red: number, green: number, blue: number];

const BED: Colour = [206, 211, 218];
const HOLE: Colour = [38, 42, 48];
const PAPER: Colour = [250, 249, 244];
const BURNT: Colour = [46, 30, 20];
/** The colour of a light that frames. */
const TRACE: Colour = [20, 90, 255];

export interface LaserBed {
  /** In mm. */
  side: number;
  /** How far the camera hangs from where it should be, in mm. */
  camera: { x: number; y: number };
  /** A sheet of paper with what the laser has left on it. */
  paper?: { workpiece: Workpiece; progress: number };
  /** The outline that a light traces at the moment. */
  trace?: Workpiece;
  /** The brightness of the fill lights, as a share of the usual one. */
  brightness?: number;
  /** The pointers that shine on the middle of the bed. */
  pointers?: { red: boolean; blue: boolean };
}

/** In mm. */
interface Sheet {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

const MARGIN = 40;

/** The room is not quite dark. */
const ROOM_LIGHT = 0.6;
const RED_POINTER: Colour = [255, 30, 40];
const BLUE_POINTER: Colour = [40, 90, 255];
/** In mm. */
const POINTER = 1.5;

function sheetBelow({ burns }: Workpiece): Sheet | undefined {
  if (!burns.length) return undefined;
  const sheet = { left: Infinity, top: Infinity, right: -Infinity, bottom: -Infinity };
  for (const [x1, y1, x2, y2] of burns) {
    sheet.left = Math.min(sheet.left, x1 - MARGIN, x2 - MARGIN);
    sheet.top = Math.min(sheet.top, y1 - MARGIN, y2 - MARGIN);
    sheet.right = Math.max(sheet.right, x1 + MARGIN, x2 + MARGIN);
    sheet.bottom = Math.max(sheet.bottom, y1 + MARGIN, y2 + MARGIN);
  }
  return sheet;
}

/** The bed from straight above, as the app needs it. */
export function photographLaserBed(bed: LaserBed): Pixels {
  const { side, camera, paper, trace, brightness = 1, pointers } = bed;
  const size = side * PIXELS_PER_MM;
  const data = new Uint8Array(size * size * 3);
  const toX = (x: number) => (x - camera.x) * PIXELS_PER_MM;
  const toY = (y: number) => (y - camera.y) * PIXELS_PER_MM;

  const paint = (left: number, top: number, right: number, bottom: number, colour: Colour) => {
    const [start, end] = [Math.max(0, Math.round(left)), Math.min(size, Math.round(right))];
    for (let y = Math.max(0, Math.round(top)); y < Math.min(size, Math.round(bottom)); y++) {
      for (let at = (y * size + start) * 3; at < (y * size + end) * 3; at += 3) data.set(colour, at);
    }
  };
  const paintHole = (x: number, y: number) => {
    const radius = holes.radius * PIXELS_PER_MM;
    for (let row = -radius; row < radius; row++) {
      const half = Math.sqrt(radius ** 2 - (row + 0.5) ** 2);
      paint(toX(x) - half, toY(y) + row, toX(x) + half, toY(y) + row + 1, HOLE);
    }
  };

  const paintLines = ({ burns }: Workpiece, colour: Colour, progress = 1) => {
    for (const [x1, y1, x2, y2, , until] of burns) {
      if (until > progress) break;
      if (y1 === y2) {
        // A line of a raster burns the band below it.
        paint(toX(Math.min(x1, x2)), toY(y1), toX(Math.max(x1, x2)), toY(y1) + 1, colour);
        continue;
      }
      const steps = Math.ceil(Math.hypot(x2 - x1, y2 - y1) * PIXELS_PER_MM);
      for (let step = 0; step <= steps; step++) {
        const x = toX(x1 + ((x2 - x1) * step) / steps);
        const y = toY(y1 + ((y2 - y1) * step) / steps);
        paint(x - 0.5, y - 0.5, x + 0.5, y + 0.5, colour);
      }
    }
  };

  paint(0, 0, size, size, BED);
  for (let y = holes.pitch; y < side; y += holes.pitch) {
    for (let x = holes.pitch; x < side; x += holes.pitch) paintHole(x, y);
  }
  const sheet = paper && sheetBelow(paper.workpiece);
  if (sheet) paint(toX(sheet.left), toY(sheet.top), toX(sheet.right), toY(sheet.bottom), PAPER);
  if (paper) paintLines(paper.workpiece, BURNT, paper.progress);
  const light = ROOM_LIGHT + (1 - ROOM_LIGHT) * Math.min(1, brightness);
  if (light < 1) for (let at = 0; at < data.length; at++) data[at]! *= light;
  const point = (shift: number, colour: Colour) => {
    const [x, y] = [side / 2 + shift, side / 2];
    paint(toX(x), toY(y - POINTER), toX(x + POINTER), toY(y + POINTER), colour);
  };
  if (pointers?.red) point(-POINTER, RED_POINTER);
  if (pointers?.blue) point(0, BLUE_POINTER);
  if (trace) paintLines(trace, TRACE);
  return { width: size, height: size, channels: 3, data };
}
