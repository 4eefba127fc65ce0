/*
 * Checks finger-joint boxes by geometry: the summed area of the panels times the thickness must
 * equal the volume of the walls. The same sums with and without kerf show how much material the
 * joints gain. Other tests compare the bounds of the laid-out panels, and follow edges and slots
 * on short sides.
 */
import { expect, test } from 'vitest';
import type { BoxPanel } from './box-panels';
import { FINGER_JOINT_BOXES, panelText } from './box-texts';
import { basedBox, boxWithFingerJoints, closedBox } from './boxes';
import { fingerCount, fingerEdge, slotRow } from './finger-joints';
import { halfBox } from './half-box';
import { pointsRect } from './rects';
import { polygonArea } from './segments';
import type { Point } from './types';

/**
 * Without `sizeBy` these are outer sizes, so the room inside is 94 by 74 by 54. The kerf of 0
 * makes notches exactly as wide as fingers.
 */
const SIZE = { width: 100, depth: 80, height: 60, materialThickness: 3, kerf: 0, tabWidth: 10 };

const flat = (points: Point[]) => points.flatMap(({ x, y }) => [x, y]);
/**
 * Slots are holes, so their area is taken off that of the outline.
 */
const panelArea = ({ outline, rects }: BoxPanel) =>
  polygonArea(flat(outline)) - rects.reduce((sum, rect) => sum + polygonArea(flat(rect)), 0);

const [INNER, OUTER] = [94 * 74 * 54, 100 * 80 * 60];
test.each([
  ['an open box', boxWithFingerJoints(SIZE), 5, OUTER - 94 * 74 * (60 - 3)],
  ['a closed box', closedBox(SIZE), 6, OUTER - INNER],
  [
    'a closed box by its inner size',
    closedBox({ ...SIZE, sizeBy: 'inner dimensions' }),
    6,
    106 * 86 * 66 - OUTER,
  ],
  ['a box on a plate', basedBox({ ...SIZE, edgeWidth: 12 }), 6, 124 * 104 * 3 + 100 * 80 * 57 - INNER],
  // Two compartments: three triangles, a bottom and a back that stands on it.
  [
    'a half box',
    halfBox({ ...SIZE, section1: 40, section2: 0, section3: 60 }),
    5,
    3 * ((3 * 83 * 63) / 2 + 109 * 83 + 109 * 66),
  ],
])('the panels of %s fill its walls without gap or overlap', (_, panels, count, volume) => {
  expect(panels).toHaveLength(count);
  const area = panels.reduce((sum, panel) => sum + panelArea(panel), 0);
  expect(area * SIZE.materialThickness).toBeCloseTo(volume, 6);
});

test.each([
  // Sides of 94, 74 and 54 have 4, 3 and 2 fingers, and so have the sides that they meet.
  ['closedBox', 2 * (14 + 12 + 10)],
  ['boxWithFingerJoints', 14 + 2 * (8 + 7)],
  ['basedBox', 14 + 2 * (12 + 10) + 14],
  ['halfBox', 3 * 5 + 13 + 10],
] as const)('the kerf makes every joint of a %s tight', (kind, jointSides) => {
  const box = { ...SIZE, edgeWidth: 12, section1: 40, section2: 60 };
  // For the closed box the expected count is 72: a floor has 14 fingers, a front 12 notches, a
  // side 10 fingers and notches, and each panel occurs twice. The area must grow by 72 * 0.2 * 3 =
  // 43.2.
  const area = (kerf: number) =>
    FINGER_JOINT_BOXES[kind]({ ...box, kerf }).reduce((sum, panel) => sum + panelArea(panel), 0);
  // Wider fingers, narrower notches and slots: each of them leaves a kerf more of material.
  expect(area(0.2) - area(0)).toBeCloseTo(jointSides * 0.2 * SIZE.materialThickness, 6);
});

test('panels are laid out apart from each other', () => {
  for (const make of Object.values(FINGER_JOINT_BOXES)) {
    const boxes = make({ ...SIZE, edgeWidth: 12, section1: 40 }).map(({ outline }) => pointsRect(outline));
    boxes.forEach((a, index) => {
      // Each pair is compared once. Bounds that touch count as apart, and the tolerance absorbs
      // rounding.
      for (const b of boxes.slice(index + 1)) {
        const isApart =
          a.x + a.width <= b.x + 1e-6 ||
          b.x + b.width <= a.x + 1e-6 ||
          a.y + a.height <= b.y + 1e-6 ||
          b.y + b.height <= a.y + 1e-6;
        expect(isApart).toBe(true);
      }
    });
  }
});

test('an edge has an odd number of segments, widened by the padding, and slots that fit them', () => {
  // For 40, four tabs less two leave 2, which is lowered to the odd 1. For 5 the result is
  // negative and is raised to 1.
  expect([100, 50, 40, 5].map((length) => fingerCount(length, 10))).toEqual([7, 3, 1, 1]);
  // Three segments of 10 leave margins of 10, so the fingers span 10 to 20 and 30 to 40. The
  // padding widens them by 0.1 at each side and narrows the slots likewise.
  const joint = { length: 50, tabWidth: 10, thickness: 3, padding: 0.1 };
  const tips = fingerEdge(joint).filter(({ y }) => y === -3);
  expect(tips.map(({ x }) => x)).toEqual([9.9, 20.1, 29.9, 40.1]);
  expect(slotRow(joint).map(([a, , c]) => [a!.x, c!.x])).toEqual([
    [10.1, 19.9],
    [30.1, 39.9],
  ]);
});

test('a finger leaves wood at the corners of a side that is shorter than a finger', () => {
  // A tab of 10 doesn't fit into 9, so a third of the side is used: one finger from 3 to 6.
  const joint = { length: 9, tabWidth: 10, thickness: 3, padding: 0 };
  expect(fingerEdge(joint).map(({ x }) => x)).toEqual([0, 3, 3, 6, 6, 9]);
  expect(slotRow(joint).map(([a, , c]) => [a!.x, c!.x])).toEqual([[3, 6]]);
});

test('a panel is written with its slots', () => {
  const square = [
    { x: 0, y: 0 },
    { x: 9, y: 0 },
    { x: 9, y: 9 },
  ];
  expect(panelText({ outline: square, rects: [square] })).toBe('M0 0 L9 0L9 9 ZM0 0 L9 0L9 9 Z');
});

test('a box without tab width is refused', () => {
  expect(() => closedBox({ ...SIZE, tabWidth: 0 })).toThrow('tab width');
});
