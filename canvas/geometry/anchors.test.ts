/*
 * Runs the anchor edits on short SVG paths and compares the outcome as path text, as anchor names
 * or as handle positions. Paths are read into anchor lists with predictable ids, edited, and
 * turned back into text or names. Edits return new lists, so a test can compare the state before
 * and after, or start several edits from one list.
 */
import { expect, test } from 'vitest';
import {
  changeAnchorType,
  cutSegment,
  extendContour,
  mergeOverlapping,
  removeAnchors,
  splitSegment,
} from './anchor-edits';
import { type AnchorLists, findAnchor, moveHandle, toAnchorLists, toContour } from './anchors';
import { contourCommands, PathContours } from './path-contours';
import { PathData, parsePathString } from './path-data';
import { nearestOnPolylines } from './polylines';

/** Anchors named a, b, c, ... in the order of the path. */
function read(path: string): AnchorLists {
  // The count runs on across contours, and the repeated last node of a closed one takes no id.
  // After the square's a to d, the next contour begins with e.
  let last = 'a'.charCodeAt(0);
  const contours = new PathContours().fromPathData(parsePathString(path));
  return toAnchorLists(contours.getPoints(), () => String.fromCharCode(last++));
}
const write = (lists: AnchorLists) => PathData.fromCommands(contourCommands(lists.map(toContour))).toString();
/**
 * A dot marks a closed contour.
 */
const names = (lists: AnchorLists) =>
  lists.map(({ anchors, isClosed }) => anchors.map(({ id }) => id).join('') + (isClosed ? '.' : ''));

const SQUARE = 'M0,0L10,0L10,10L0,10L0,0Z';
const LINE = 'M0,0L10,0L20,0L30,0L40,0';

test.each([
  SQUARE,
  LINE,
  'M0,0C0,5 5,10 10,10C15,10 20,5 20,0',
  'M0,0Q5,10 10,0',
  'M0,0C0,10 10,10 10,0C10,-10 0,-10 0,0Z',
])('%s is the same path after it was read into anchors', (path) => {
  expect(write(read(path))).toBe(path);
});

test.each([
  ['a closed contour opens where it is cut', SQUARE, 'b', ['bcda']],
  ['a closed contour opens at its closing segment', SQUARE, 'a', ['abcd']],
  ['an open contour falls into two, which come last', `${LINE}M0,5L9,5`, 'c', ['fg', 'ab', 'cde']],
  ['a segment at the end takes the end with it', LINE, 'e', ['abcd']],
  ['a segment at the start takes the start with it', LINE, 'b', ['bcde']],
  ['a single segment leaves nothing', 'M0,0L10,0', 'b', []],
])('%s', (_name, path, later, expected) => {
  // The id names the anchor where the cut segment ends. Cutting at b in the closed abcd removes
  // the segment from a to b, so the opened contour begins with b and ends with a.
  expect(names(cutSegment(read(path), later))).toEqual(expected);
});

test.each([
  ['a cubic curve', 'M0,0C0,20 30,20 30,0', { x: 15, y: 16 }],
  ['a quadratic curve', 'M0,0Q15,30 30,0', { x: 10, y: 13 }],
  ['the closing curve', 'M0,0L30,0C30,20 0,20 0,0Z', { x: 15, y: 15 }],
])('a new anchor leaves %s where it was', (_name, path, point) => {
  const before = read(path);
  // The closing segment ends at the first anchor, so that one's id selects it.
  const later = path.endsWith('Z') ? 'a' : 'b';
  const after = splitSegment(before, later, point, 'new');
  expect(after[0]!.anchors).toHaveLength(before[0]!.anchors.length + 1);
  const outline = (lists: AnchorLists) =>
    PathData.fromCommands(contourCommands(lists.map(toContour))).getPoints({ maxLength: 0.1 });
  const points = outline(after);
  const old = [outline(before)];
  for (let at = 0; at < points.length; at += 2) {
    // Measures to the nearest place on the old outline, so the samples of both needn't coincide.
    expect(nearestOnPolylines({ x: points[at]!, y: points[at + 1]! }, old)!.distance).toBeLessThan(0.01);
  }
});

test('an anchor that is dropped on the other end of its contour closes it, on another contour joins both', () => {
  // e at 2,2 is about 2.8 from a, beyond the reach of 1. It still closes the contour, because its
  // own ends are compared per axis with a fixed limit of 3.
  const open = read('M0,0C0,10 10,10 10,0L20,5L9,20L2,2');
  const { lists, merged } = mergeOverlapping(open, ['e'], 1);
  expect(names(lists)).toEqual(['bcde.']);
  expect(merged).toEqual(['a']);
  // The dropped anchor takes over the removed one's handle.
  expect(lists[0]!.anchors.at(-1)!.controlPoints?.[1]).toEqual({ x: 0, y: 10 });

  // c meets f, the last anchor of the other contour, so that contour is reversed to f, e, d before
  // f is dropped.
  const two = read('M0,0L10,0L20,0M50,0L40,9L20,0.5');
  expect(names(mergeOverlapping(two, ['c'], 1).lists)).toEqual(['abced']);
  // Near enough to close, but two anchors are too few for that.
  expect(names(mergeOverlapping(read('M0,0L2,2'), ['b'], 1).lists)).toEqual(['ab']);
});

test('neighbours that an anchor is dropped on merge with it', () => {
  const line = read('M0,0L10,0L11,0L12,0L40,0');
  // Both neighbours are 1 away and go one after the other. A reach of exactly 1 merges neither, as
  // the distance must be below it.
  expect(names(mergeOverlapping(line, ['c'], 1.5).lists)).toEqual(['ace']);
  expect(names(mergeOverlapping(line, ['c'], 1).lists)).toEqual(['abcde']);
});

test('a straight line stays straight when an anchor is dropped beside its end', () => {
  // c is about 14 from b and is absorbed. b's handle at 65,0 has to go with it, or the new segment
  // to d would bend.
  const corner = read('M0,0L60,0C65,0 70,5 70,10L70,60');
  expect(write(mergeOverlapping(corner, ['b'], 20).lists)).toBe('M0,0L60,0L70,60');
});

test('removed anchors leave their neighbours joined, and no empty contours', () => {
  // The second contour loses both anchors and disappears, while the first stays closed.
  expect(names(removeAnchors(read(`${SQUARE}M50,0L60,0`), ['b', 'e', 'f']))).toEqual(['acd.']);
});

test('the pen goes on from either end', () => {
  const lists = read(LINE);
  const anchor = { ...lists[0]!.anchors[0]!, id: 'x' };
  expect(names(extendContour(lists, findAnchor(lists, 'a'), anchor))).toEqual(['xabcde']);
  expect(names(extendContour(lists, findAnchor(lists, 'e'), anchor))).toEqual(['abcdex']);
  expect(names(extendContour(lists, undefined, anchor))).toEqual(['abcde', 'x']);
});

test.each([
  ['MIRROR_ANGLE_AND_LENGTH', { x: 5, y: 0 }],
  ['MIRROR_ANGLE', { x: 8, y: 0 }],
  ['NO_MIRRORING', { x: 10, y: -2 }],
] as const)('the opposite handle of %s follows', (cpType, opposite) => {
  // The moved handle ends up 5 from the anchor, the opposite one was 2 away. Mirroring the angle
  // alone keeps that 2: 10 - 2/5 * 5 = 8.
  const anchor = { id: 'a', position: { x: 10, y: 0 }, cpType } as const;
  const bent = {
    ...anchor,
    controlPoints: [
      { x: 10, y: -2 },
      { x: 10, y: 4 },
    ] as const,
  };
  expect(moveHandle(bent, 1, { x: 15, y: 0 }).controlPoints).toEqual([opposite, { x: 15, y: 0 }]);
});

test('a type without mirroring keeps the handles, any other type makes new ones', () => {
  const smooth = changeAnchorType(read(LINE), ['c'], 'MIRROR_ANGLE_AND_LENGTH');
  const handles = (lists: AnchorLists) => lists[0]!.anchors[2]!.controlPoints;
  expect(handles(smooth)).toEqual([
    { x: 0, y: 0 },
    { x: 40, y: 0 },
  ]);
  const loose = changeAnchorType(smooth, ['c'], 'NO_MIRRORING');
  // The very same handles object is kept, as only the type changes.
  expect(handles(loose)).toBe(handles(smooth));
  // Choosing the current type again isn't a change to a looser one, so the handles are computed
  // anew.
  expect(handles(changeAnchorType(loose, ['c'], 'NO_MIRRORING'))).toEqual([
    { x: -20, y: 0 },
    { x: 40, y: 0 },
  ]);
  expect(handles(changeAnchorType(loose, ['c'], 'STRAIGHT'))).toBeUndefined();
});
