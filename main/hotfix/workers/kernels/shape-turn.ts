import { degToRad, pointDistance, radToDeg, rotatePoint } from '@/canvas/geometry/points';
import type { Point } from '@/canvas/geometry/types';

/** The features by which a shape is compared with others. */
export interface Looks {
  /** The distance from the centre to the farthest point. */
  reach: number;
  /** Calculated by `raysOf`. */
  rays: Float32Array;
  /** Relative to the shape's centre. */
  holes: Hole[];
}

type Hole = Point & { reach: number };

/** If there are more holes, they need not be compared one by one, as they already change the covered area enough. */
const MOST_HOLES = 20;
const DIRECTIONS = 360;
/** The steps in each direction. The number doesn't grow with the photo, as a phone has to compare hundreds of shapes. */
const STEPS = 40;
const OUTLINE_TOLERANCE = 0.07;
/** In pixels: by how much equal outlines differ because they lie differently on the pixel grid. */
const GRID_NOISE = 0.5;
/** Two fits that differ by less than this are equally good, as no outline is perfectly even. */
const FIT_NOISE = 0.0012;
/** A hole is small compared with the outline, but shows which end is which, so it gets extra weight. */
const HOLE_GAP = 4 * FIT_NOISE;
/**
 * In pixels: a shape whose points move by less than this counts as straight, as most pieces lie in a frame or along an edge.
 */
const STRAIGHT = 0.15;
/** The outline of a large disc changes by no more than this with the direction. This keeps noise from rotating it. */
const ROUND = 5;

/**
 * How much of each step is covered by the shape, in `length` from its centre and in each direction, clockwise from 0
 * degrees. Holes count as not covered.
 */
export function raysOf(
  { x, y }: Point,
  length: number,
  covers: (x: number, y: number) => boolean,
): Float32Array {
  const step = length / STEPS;
  const at = (px: number, py: number) => (covers(px, py) ? 1 : 0);
  const rays = new Float32Array(DIRECTIONS * STEPS);
  for (let index = 0; index < rays.length; index++) {
    const angle = (Math.floor(index / STEPS) / DIRECTIONS) * 2 * Math.PI;
    const distance = ((index % STEPS) + 0.5) * step;
    const px = x + distance * Math.cos(angle);
    const py = y + distance * Math.sin(angle);
    const [left, top] = [Math.floor(px), Math.floor(py)];
    const [right, down] = [px - left, py - top];
    const upper = at(left, top) * (1 - right) + at(left + 1, top) * right;
    const lower = at(left, top + 1) * (1 - right) + at(left + 1, top + 1) * right;
    rays[index] = upper * (1 - down) + lower * down;
  }
  return rays;
}

/**
 * The smallest rotation with the best fit between two shapes, in degrees from -180 to 180. Undefined if they don't match.
 */
export function turnBetween(
  { rays: template, holes, reach: size }: Looks,
  { rays: other, holes: otherHoles }: Looks,
): number | undefined {
  const coarse = bestTurn(
    (degrees) => gapAt(template, other, degrees) + HOLE_GAP * holesApart(holes, otherHoles, degrees),
  );
  const turn = refineTurn(template, other, coarse, size);
  const whole = Math.floor(turn);
  const part = turn - whole;
  let [covered, apart] = [0, 0];
  for (let direction = 0; direction < DIRECTIONS; direction++) {
    const reach = reachOf(template, direction);
    const before = reachOf(other, wrap(direction + whole));
    const after = reachOf(other, wrap(direction + whole + 1));
    covered += reach;
    apart += Math.abs(before * (1 - part) + after * part - reach);
  }
  return apart <= covered * OUTLINE_TOLERANCE ? straighten(turn, size) : undefined;
}

/**
 * How far the rotated holes are from the other shape's, from 0 to 1. It is 0 if their numbers differ, as some may only be
 * spots.
 */
function holesApart(holes: Hole[], others: Hole[], degrees: number): number {
  if (holes.length !== others.length || holes.length > MOST_HOLES) return 0;
  const apart = holes.map((hole) => {
    const turned = rotatePoint(hole, degToRad(degrees));
    return Math.min(...others.map((other) => pointDistance(turned, other))) / (hole.reach + 0.5);
  });
  return Math.min(1, Math.max(0, ...apart));
}

function straighten(turn: number, reach: number): number {
  const rest = turn - Math.round(turn / 90) * 90;
  return Math.abs(degToRad(rest)) * reach < STRAIGHT ? turn - rest : turn;
}

/** Refines a rough rotation. On a long piece, one degree makes a difference of a millimetre. */
function refineTurn(template: Float32Array, other: Float32Array, coarse: number, reach: number): number {
  // A large rest is underestimated, so several rounds are needed. On small pieces a small rest is only noise.
  const enough = Math.max(0.5, radToDeg(STRAIGHT / reach));
  let turn = coarse;
  for (let rounds = 5; ; rounds--) {
    const rest = restOfTurn(template, other, turn);
    if (Math.abs(rest) < enough || !rounds) return turn + rest;
    turn += Math.round(rest);
  }
}

/** Estimates the remaining rotation by least squares, from how the covered parts change with the direction. */
function restOfTurn(template: Float32Array, other: Float32Array, turn: number): number {
  let [apart, edges] = [0, ROUND];
  for (let at = 0; at < template.length; at++) {
    const step = at % STEPS;
    const direction = (at - step) / STEPS + turn;
    const shareAt = (degrees: number) => other[wrap(degrees) * STEPS + step]!;
    const slope = (shareAt(direction + 1) - shareAt(direction - 1)) / 2;
    // The outer steps stand for larger parts of the piece.
    apart += (step + 0.5) * slope * (template[at]! - shareAt(direction));
    edges += (step + 0.5) * slope ** 2;
  }
  return apart / edges;
}

const wrap = (degrees: number) => (degrees + 2 * DIRECTIONS) % DIRECTIONS;

function bestTurn(gapOf: (degrees: number) => number): number {
  // Most pieces lie like the marked one, and a disc is never rotated.
  if (gapOf(0) <= FIT_NOISE) return 0;
  const gaps = Array.from({ length: DIRECTIONS }, (_, degrees) => gapOf(degrees));
  const enough = Math.min(...gaps) + FIT_NOISE;
  const fits = (turn: number) => {
    const gap = gaps[wrap(turn)]!;
    return gap <= enough && gap <= Math.min(gaps[wrap(turn - 1)]!, gaps[wrap(turn + 1)]!);
  };
  if (gaps[0]! <= enough) return 0;
  // On small pieces several neighbouring angles fit equally well, so the middle one is taken.
  const middleOf = (turn: number) => {
    const isEqual = (other: number) => gaps[wrap(other)] === gaps[wrap(turn)];
    let [from, to] = [turn, turn];
    while (isEqual(from - 1)) from--;
    while (isEqual(to + 1)) to++;
    return Math.round((from + to) / 2);
  };
  for (let turn = 1; turn < DIRECTIONS / 2; turn++) {
    if (fits(turn)) return middleOf(turn);
    if (fits(-turn)) return middleOf(-turn);
  }
  return DIRECTIONS / 2;
}

function gapAt(template: Float32Array, other: Float32Array, turn: number): number {
  let gap = 0;
  for (let at = 0, from = turn * STEPS; at < template.length; at++, from++) {
    if (from === template.length) from = 0;
    const apart = Math.abs(template[at]! - other[from]!);
    if (apart > GRID_NOISE) gap += apart - GRID_NOISE;
  }
  return gap / template.length;
}

/** In steps, with fractions, as many pens and tags are only a few steps wide. */
function reachOf(rays: Float32Array, direction: number): number {
  const ray = rays.subarray(direction * STEPS, (direction + 1) * STEPS);
  const last = ray.findLastIndex((share) => share >= 0.5);
  if (last < 0) return 0;
  const [inside, outside] = [ray[last]!, ray[last + 1] ?? 0];
  return last + (inside - 0.5) / (inside - outside) + 0.5;
}
