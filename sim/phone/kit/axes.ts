import type { AxisTransform } from '@/gcode/job/types';
import type { Point } from './polylines';
import type { Position } from './program-reader';

export interface MachineAxis {
  key: keyof Position;
  toMachine(value: number): number;
  toDesign(value: number): number;
}

/** The machine axes that move along the design's two. Each counts from the place of the design that its offset names. */
export function machineAxes(transform: readonly AxisTransform[]): [MachineAxis, MachineAxis] {
  const axes = transform.map(({ targetKey, factor, offset }): MachineAxis => {
    const key = targetKey as keyof Position;
    if (!factor) throw new Error(`The job does not say how far the axis ${key} goes.`);
    return {
      key,
      toMachine: (value) => factor * (value - offset),
      toDesign: (value) => value / factor + offset,
    };
  });
  if (axes.length !== 2) throw new Error('The job has no axis transform.');
  return axes as [MachineAxis, MachineAxis];
}

/** Writes moves on the design as commands. Values that have not changed are left out of a line. */
export class MoveWriter {
  private readonly last: (string | undefined)[] = [];
  private power = -1;
  private isFeedSet = false;

  /** `feed` is the speed of burning, in mm/min. */
  constructor(
    private readonly axes: readonly [MachineAxis, MachineAxis],
    private readonly feed: number,
  ) {}

  /** Moves to the point with the laser off. */
  jump(point: Point): string {
    const target = this.target(point);
    return target && `G0${target}\n`;
  }

  burn(point: Point, power: number): string {
    const target = this.target(point);
    if (!target) return '';
    let line = `G1${target}`;
    if (power !== this.power) line += `S${power}`;
    if (!this.isFeedSet) line += `F${this.feed}`;
    this.power = power;
    this.isFeedSet = true;
    return `${line}\n`;
  }

  private target(point: Point): string {
    let words = '';
    for (const [at, { key, toMachine }] of this.axes.entries()) {
      const value = toMachine(point[at as 0 | 1]).toFixed(3);
      if (value === this.last[at]) continue;
      this.last[at] = value;
      words += key + value;
    }
    return words;
  }
}
