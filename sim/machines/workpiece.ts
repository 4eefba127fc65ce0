import type { AxisTransform } from '@/gcode/job/types';
import { machineAxes } from '../phone/kit/axes';
import { type Move, type Position, readMoves, secondsOf } from '../phone/kit/program-reader';

/** A line that the laser burns: its ends in mm, its power up to 1, and the share of the job after which it is done. */
export type Burn = [x1: number, y1: number, x2: number, y2: number, power: number, until: number];

export interface Workpiece {
  width: number;
  height: number;
  burns: Burn[];
}

/** What the comment at the beginning of a program says about its job. */
interface ProgramNote {
  size?: { w: number; h: number };
  start?: { x: number; y: number };
  keys?: string[];
  /** The scale of the axis that turns or feeds the material. */
  rm?: number;
}

function readNote(program: string): ProgramNote {
  const lines = program.matchAll(/^# gc=(.*)$/gm);
  return Object.assign({}, ...Array.from(lines, ([, json]) => JSON.parse(json!)));
}

function axesOf({ keys = ['x', 'y'], rm = 1, start = { x: 0, y: 0 } }: ProgramNote): AxisTransform[] {
  return keys.map((key, at) => {
    const isTurned = key === 'u';
    const offset = isTurned ? [start.x, start.y][at]! : 0;
    return { originalKey: `P${at + 1}`, targetKey: key.toUpperCase(), factor: isTurned ? rm : 1, offset };
  });
}

/** How far each light misses the place that the program names, in mm. */
export type BeamShift = Record<Move['light'], { x: number; y: number }>;

/** A move as it lies on the canvas. */
export interface PlacedMove extends Move {
  start: Place;
  end: Place;
  /** Since the program began. */
  seconds: number;
}
type Place = readonly [x: number, y: number];

export function* placedMoves(program: string): Generator<PlacedMove> {
  const [first, second] = machineAxes(axesOf(readNote(program)));
  const onCanvas = (at: Position): Place => [first.toDesign(at[first.key]), second.toDesign(at[second.key])];
  let seconds = 0;
  for (const move of readMoves(program)) {
    seconds += secondsOf(move);
    yield { ...move, start: onCanvas(move.from), end: onCanvas(move.to), seconds };
  }
}

/** The lines that the program burns into the material, as that lay on the canvas. */
export function workpieceOf(program: string, shift?: BeamShift): Workpiece {
  const note = readNote(program);
  const burns: Burn[] = [];
  let total = 0;
  for (const { start, end, power, light, seconds } of placedMoves(program)) {
    total = seconds;
    if (!power) continue;
    const { x, y } = shift?.[light] ?? { x: 0, y: 0 };
    burns.push([start[0] + x, start[1] + y, end[0] + x, end[1] + y, power / 1000, seconds]);
  }
  for (const burn of burns) burn[5] /= total;
  const { w: width, h: height } = note.size ?? { w: 220, h: 220 };
  return { width, height, burns };
}
