/*
 * Composes a flower, a ring and a round outline as path strings around one shared centre, and
 * exports them as a sample design.
 */
import { filled, outline, type SampleDesign } from './design';

const CENTER = 55;

/**
 * Turns are fractions of a circle, clockwise from the top: at(37, 0) is "55.00 18.00", and a
 * quarter turn points right.
 */
const at = (radius: number, turn: number) => {
  const angle = turn * 2 * Math.PI;
  return `${(CENTER + radius * Math.sin(angle)).toFixed(2)} ${(CENTER - radius * Math.cos(angle)).toFixed(2)}`;
};

/**
 * Two half circles, because an SVG arc that ends where it starts draws nothing.
 */
const circle = (radius: number) =>
  `M${at(radius, 0)}A${radius} ${radius} 0 1 1 ${at(radius, 0.5)}A${radius} ${radius} 0 1 1 ${at(radius, 0)}Z`;

const PETALS = 8;

/** A petal of two curves, one outwards and one back to the middle. */
const petal = (turn: number, from: number, to: number, breadth: number) =>
  `M${at(from, turn)}Q${at((from + to) / 2, turn - breadth)} ${at(to, turn)}` +
  `Q${at((from + to) / 2, turn + breadth)} ${at(from, turn)}Z`;

/**
 * The smaller petal lies inside the larger one, so the even-odd fill leaves it open as a hole.
 */
const flower = Array.from({ length: PETALS }, (_, index) => {
  const turn = index / PETALS;
  return petal(turn, 9, 31, 0.11) + petal(turn, 15, 25, 0.04);
}).join('');

/** A flower on a round coaster that is cut out. */
export const drawing: SampleDesign = {
  title: 'Drawing',
  mode: 'LASER_PLANE',
  settings: { pathPlanning: 'auto' },
  items: [
    filled('petals', flower, { power: 45, speed: 200 }),
    filled('middle', circle(7) + circle(3), { power: 70, speed: 200 }),
    outline('coaster', circle(37), 'VECTOR_CUTTING', { power: 90, speed: 6, repeat: 2 }),
  ],
};
