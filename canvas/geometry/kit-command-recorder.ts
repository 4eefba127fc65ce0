/*
 * Turns drawing calls into flat number lists, each with its verb first and its coordinates after
 * it. Every call goes through one private method that transforms the points, so the list holds
 * final coordinates in the order of the calls.
 */
import { type KitCommand, PathVerb } from '../kit/path-kit';
import { applyMatrix, IDENTITY } from './matrix';
import type { PathRecorder } from './path-walker';
import type { Matrix } from './types';

/** Records a path as the kit's command list, after applying the matrix, if one is given. */
export class KitCommandRecorder implements PathRecorder {
  readonly commands: KitCommand[] = [];

  constructor(private readonly matrix: Matrix = IDENTITY) {}

  moveTo(x: number, y: number): void {
    this.add(PathVerb.moveTo, [x, y]);
  }

  lineTo(x: number, y: number): void {
    this.add(PathVerb.lineTo, [x, y]);
  }

  quadraticCurveTo(cx: number, cy: number, x: number, y: number): void {
    this.add(PathVerb.quadraticCurveTo, [cx, cy, x, y]);
  }

  bezierCurveTo(c1x: number, c1y: number, c2x: number, c2y: number, x: number, y: number): void {
    this.add(PathVerb.bezierCurveTo, [c1x, c1y, c2x, c2y, x, y]);
  }

  closePath(): void {
    this.add(PathVerb.closePath, []);
  }

  private add(verb: number, coordinates: number[]): void {
    // Coordinates are taken in pairs, so callers must pass an even number. Control points are
    // transformed like end points, which is enough for curves under an affine matrix. Closing has
    // no pairs and leaves the verb alone.
    const command = [verb];
    for (let at = 0; at < coordinates.length; at += 2) {
      const { x, y } = applyMatrix(this.matrix, { x: coordinates[at]!, y: coordinates[at + 1]! });
      command.push(x, y);
    }
    this.commands.push(command);
  }
}
