import { degToRad, pointDistance, radToDeg, rotatePoint } from '@/canvas/geometry/points';
import type { Point } from '@/canvas/geometry/types';

/** A piece as others are compared with it. */
export interface Looks {
  /** How far it reaches from its centre. */
  reach: number;
  /** By `raysOf`. */
  rays: Float32Array;
  /** From its centre. */
  holes: Hole[];
}

type Hole = Point & { reach: number };

/** More of them weigh enough in what the shape covers. */
const MOST_HOLES = 20;
const DIRECTIONS = 360;
/** In each direction, also on a large photo: a phone compares hundreds of shapes. */
const STEPS = 40;
const OUTLINE_TOLERANCE = 0.07;
/** Equal outlines differ by so much of a pixel, as they lie differently on the picture's grid. */
const GRID_NOISE = 0.5;
/** No outline is even: by this share of what is compared two fits differ that are equally good. */
const FIT_NOISE = 0.0012;
/** A hole is small beside the outline, but tells which end is which. */
const HOLE_GAP = 4 * FIT_NOISE;
/** By less than so much of a pixel nothing is turned: most pieces lie in a frame or along an edge. */
const STRAIGHT = 0.15;
/** So little a large disc's outline changes with the direction: it is not turned by its noise. */
const ROUND = 5;

/**
 * How much the shape covers at each step of the `length` from its centre, in each direction from 0 degrees clockwise: also
 * its holes.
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

/** The least turn at which the shapes fit as well as they can, in degrees from -180 to 180; nothing when they never do. */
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

/** How far the turned holes are from lying on the others, from 0 to 1; 0 also for spots, which differ in number. */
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

/** The turn itself, from one that is near to it: on a long piece a degree more or less is a millimetre. */
function refineTurn(template: Float32Array, other: Float32Array, coarse: number, reach: number): number {
  // The farther it is, the less of the turn is seen at once. Of small pieces the rest is noise.
  const enough = Math.max(0.5, radToDeg(STRAIGHT / reach));
  let turn = coarse;
  for (let rounds = 5; ; rounds--) {
    const rest = restOfTurn(template, other, turn);
    if (Math.abs(rest) < enough || !rounds) return turn + rest;
    turn += Math.round(rest);
  }
}

/** By least squares, from how what is covered changes with the direction. */
function restOfTurn(template: Float32Array, other: Float32Array, turn: number): number {
  let [apart, edges] = [0, ROUND];
  for (let at = 0; at < template.length; at++) {
    const step = at % STEPS;
    const direction = (at - step) / STEPS + turn;
    const shareAt = (degrees: number) => other[wrap(degrees) * STEPS + step]!;
    const slope = (shareAt(direction + 1) - shareAt(direction - 1)) / 2;
    // Outer steps stand for more of the piece.
    apart += (step + 0.5) * slope * (template[at]! - shareAt(direction));
    edges += (step + 0.5) * slope ** 2;
  }
  return apart / edges;
}

const wrap = (degrees: number) => (degrees + 2 * DIRECTIONS) % DIRECTIONS;

function bestTurn(gapOf: (degrees: number) => number): number {
  // Most pieces lie as the marked one does, and a disc is never turned.
  if (gapOf(0) <= FIT_NOISE) return 0;
  const gaps = Array.from({ length: DIRECTIONS }, (_, degrees) => gapOf(degrees));
  const enough = Math.min(...gaps) + FIT_NOISE;
  const fits = (turn: number) => {
    const gap = gaps[wrap(turn)]!;
    return gap <= enough && gap <= Math.min(gaps[wrap(turn - 1)]!, gaps[wrap(turn + 1)]!);
  };
  if (gaps[0]! <= enough) return 0;
  // Small pieces fit equally well for some degrees around their turn.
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

/** In steps, also parts of them: many pens and tags are only a few wide. */
function reachOf(rays: Float32Array, direction: number): number {
  const ray = rays.subarray(direction * STEPS, (direction + 1) * STEPS);
  const last = ray.findLastIndex((share) => share >= 0.5);
  if (last < 0) return 0;
  const [inside, outside] = [ray[last]!, ray[last + 1] ?? 0];
  return last + (inside - 0.5) / (inside - outside) + 0.5;
}
