/*
 * Puts path text or drawing calls into PathData, applies one operation and compares the written
 * text exactly, so the tests also fix how numbers and separators look. Where curves make exact
 * text impractical, they compare command types or the box from getCurveBounds. Operations such as
 * transform and unArc change the path in place, so a test that needs the earlier state clones
 * first or puts that call last. The kit is loaded once beforehand, since fromPathKitCmds builds
 * kit paths.
 */
import { beforeAll, describe, expect, test, vi } from 'vitest';
import { loadPathGeometryKit } from '../kit/path-kit';
import type { PathCommandType } from './path-command';
import { PathData, parsePathString } from './path-data';
import { POLYGON_PATH_TEXT, SPACED_PATH_TEXT, writePath } from './path-text';
import { PathCommandWalker, type PathRecorder } from './path-walker';

beforeAll(loadPathGeometryKit);

// In the third row, T mirrors the control point 10,0 at the end point 10,10, which gives 10,20.
// After a line there is nothing to mirror, so the control point is the current point 10,0. An arc
// with a zero radius becomes a line.
test.each([
  ['M10,10 H20 V30 Z', 'M10,10L20,10L20,30Z'],
  ['m10 10 h10 v20 z l5 5', 'M10,10L20,10L20,30ZL15,15'],
  ['M0,0 Q10,0 10,10 T20,20', 'M0,0Q10,0 10,10Q10,20 20,20'],
  ['M0,0 L10,0 T20,20', 'M0,0L10,0Q10,0 20,20'],
  ['M0,0 C0,10 10,10 10,0 S20,-10 20,0', 'M0,0C0,10 10,10 10,0C10,-10 20,-10 20,0'],
  ['M0 0 A0 5 0 0 1 10 10', 'M0,0L10,10'],
  ['M1e-7 0 L0.1 1e21', 'M1e-7,0L0.1,1e+21'],
])('%s is kept as %s', (text, expected) => {
  expect(parsePathString(text).toString()).toBe(expected);
});

test('arcs become curves, unless the path keeps them', () => {
  const types = (path: PathData) => path.commands.map(({ type }) => type).join('');
  const curved = new PathData();
  curved.circle(0, 0, 5);
  expect(types(curved)).toMatch(/^MC+Z$/);
  expect(curved.commands[0]!.values).toEqual([-5, 0]);

  // clone() hands on the options and keeps the arcs, while fromCommands() starts with the default
  // options and converts them.
  const round = new PathData({ unArc: false });
  round.circle(0, 0, 5);
  expect(round.toString()).toBe('M-5,0A5,5 0,1,1 5,0A5,5 0,1,1 -5,0Z');
  expect(round.clone().toString()).toBe(round.toString());
  expect(round.getCurveBounds().height).toBeCloseTo(10, 2);
  expect(types(PathData.fromCommands(round.commands))).toBe(types(curved));
  // Last, because unArc() replaces the commands of this very path.
  expect(types(round.unArc())).toBe(types(curved));
});

// The converted arc ends in a C, which S would normally mirror. The first control point must still
// be 10,10, the point where the arc ends.
test('a smooth curve after an arc begins without a bend of its own', () => {
  const path = parsePathString('M0 0A10 10 0 0 1 10 10S20 20 30 10');
  expect(path.toString()).toMatch(/C10,10 20,20 30,10$/);
});

// Unmirrored, this arc reaches up to y = -5. Flipping y must also turn its sweep around, so that
// the box runs from 0 to 5.
test('a mirrored arc still bulges to the right side', () => {
  const halfCircle = parsePathString('M0,0A5,5 0 0 1 10,0', {
    matrix: { a: 1, b: 0, c: 0, d: -1, tx: 0, ty: 0 },
  });
  const { y, height } = halfCircle.getCurveBounds();
  expect([y, height]).toEqual([expect.closeTo(0), expect.closeTo(5)]);
});

test.each([
  ['1000,1000 0', 1000, -1],
  ['-12,-12 30', 12, 25],
])('a large upright ellipse stays upright: %s', (radii, r, scale) => {
  // Two half arcs form a full circle, which the matrix makes three times as high as wide. Negative
  // radii count as positive, and the rotation of a circle changes nothing.
  const path = parsePathString(`M${-r},0A${radii} 1 1 ${r},0A${radii} 1 1 ${-r},0Z`, {
    matrix: { a: scale, b: 0, c: 0, d: 3 * Math.abs(scale), tx: 0, ty: 0 },
  });
  const { width, height } = path.getCurveBounds();
  const size = r * Math.abs(scale);
  expect([width / size, height / size]).toEqual([expect.closeTo(2), expect.closeTo(6)]);
});

test('a path moves into the space of another matrix and is rounded there', () => {
  const path = parsePathString('M1,1L2,2');
  const matrix = { a: 2, b: 0, c: 0, d: 2, tx: 1, ty: 0 };
  expect(path.clone().transform(matrix).toString()).toBe('M3,2L5,4');
  // The point 1,1 goes to 3,2 by the first matrix, then back through relMat: (3 - 1) / 3 and 2 /
  // 3, both rounded to 0.67.
  expect(path.transform(matrix, { relMat: { ...matrix, a: 3, d: 3 }, fractionPrecision: 2 }).toString()).toBe(
    'M0.67,0.67L1.33,1.33',
  );
});

test('curves are moved to the last digit as with an arc beside them', () => {
  const curves = 'M0.1,7L3.3,-2.7Q1.1,5 0.7,9.9C1,2.3 4.7,6.1 8.9,0.3Z';
  const matrix = { a: 0.37, b: 0.013, c: -0.021, d: 1.41, tx: 5.123, ty: -7.77 };
  const moved = (text: string) => new PathData({ unArc: false }).addString(text).transform(matrix).toString();
  // The arc stays an arc here, so the two texts can differ only by what follows the curves. The M
  // at the end makes sure that the last number is compared in full.
  expect(moved(`${curves}M1,1A2,3 0 0 1 4,5`).startsWith(`${moved(curves)}M`)).toBe(true);
});

test('an unknown command is logged and skipped', () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {});
  const path = new PathData();
  path.moveTo(0, 0);
  path.addCommand({ type: 'X' as PathCommandType, values: [1] });
  path.lineTo(1, 1);
  expect(path.toString()).toBe('M0,0L1,1');
  expect(error).toHaveBeenCalledWith(expect.anything(), 'Invalid Command:', 'X', [1]);
  error.mockRestore();
});

// The command separator stands between commands, not between a letter and its first number. Only
// the spaced style puts a space there, too.
test.each([
  [undefined, 'M0,0L1,1L2,2Z'],
  [SPACED_PATH_TEXT, 'M 0 0 L 1 1 L 2 2 Z'],
  [POLYGON_PATH_TEXT, 'M0 0 L1 1L2 2 Z'],
  [{ numberSeparator: ', ' }, 'M0, 0L1, 1L2, 2Z'],
  [{ cmdSeparator: ' ', numberSeparator: ' ' }, 'M0 0 L1 1 L2 2 Z'],
])('separators %o write %s', (options, expected) => {
  expect(writePath(parsePathString('M0,0L1,1L2,2Z').commands, options)).toBe(expected);
});

describe('contours', () => {
  // After a close, the next contour gets the old start back as its move. A second Z in a row and a
  // move without drawing give no contour.
  test.each([
    ['M0,0M5,5L6,6', ['M5,5L6,6']],
    ['M5,5L6,6ZL7,7ZZL8,8M1,1L2,2', ['M5,5L6,6Z', 'M5,5L7,7Z', 'M5,5L8,8', 'M1,1L2,2']],
    ['M0,0', []],
  ])('%s', (text, expected) => {
    expect([...parsePathString(text).iterateContoursAsPathData()].map(String)).toEqual(expected);
  });

  test('open ones are trimmed, those that end where they began are not', () => {
    // The first contour ends 0.0000001 away from its start, which counts as closed, but no Z is
    // added to it.
    const path = parsePathString('M0,0L1,0L1,1L0,0.0000001M5,5L6,6M8,8L9,9Z');
    expect(path.trimOpenedContour().toString()).toBe('M0,0L1,0L1,1L0,1e-7M8,8L9,9Z');
  });
});

test.each([
  ['M0,0L4,0L4,4L0,0M5,5L6,6', 'M0,0L4,0L4,4L0,0ZM5,5L6,6'],
  ['M0,0L4,0L4,4ZL-5,5', 'M0,0L4,0L4,4ZL-5,5'],
])('%s is closed where its ends meet, and loses nothing', (text, expected) => {
  expect(parsePathString(text).closeMeetingEnds().toString()).toBe(expected);
});

// A missing width adds 0.001 to the x of the end, a missing height adds it to the y. The last path
// has 11 commands, more than the default limit allows, and is left alone.
test.each([
  ['M5,0L5,10', 'M5,0L5.001,10'],
  ['M0,5L10,5', 'M0,5L10,5.001'],
  ['M0,0L1,1', 'M0,0L1,1'],
  [`M0,0${'L0,1L0,0'.repeat(5)}`, `M0,0${'L0,1L0,0'.repeat(5)}`],
])('%s without width or height becomes %s', (text, expected) => {
  expect(parsePathString(text).convertZeroSizePath().toString()).toBe(expected);
});

test('a path travels through the command list of the kit', () => {
  const path = parsePathString('M0,0L4,0Q6,2 4,4C3,5 2,5 0,0Z');
  expect(path.toPathKitCmds()).toEqual([[0, 0, 0], [1, 4, 0], [2, 6, 2, 4, 4], [4, 3, 5, 2, 5, 0, 0], [5]]);
  expect(new PathData().fromPathKitCmds(path.toPathKitCmds()).toString()).toBe(path.toString());
});

test('a walker drops empty lines, counts contours and goes on where a closed one began', () => {
  const calls: string[] = [];
  const note = (name: string) => (x: unknown, y?: unknown) =>
    calls.push(typeof x === 'number' ? `${name}${x},${y}` : name);
  const path = { moveTo: note('M'), lineTo: note('L'), closePath: note('Z') } as unknown as PathRecorder;
  const run = (text: string) => {
    calls.length = 0;
    const walker = parsePathString(text).runOn(new PathCommandWalker({ path }));
    return [calls.join(' '), walker.contourIndex];
  };
  // The count is read after runOn has ended the walk. The closing M9,9 below is passed on but
  // doesn't count as a contour, as nothing is drawn from it.
  expect(run('M0,0L0,0L5,0')).toEqual(['M0,0 L5,0', 1]);
  expect(run('M0,0L5,0M9,9')).toEqual(['M0,0 L5,0 M9,9', 1]);
  expect(run('M1,1L5,1ZL2,2')).toEqual(['M1,1 L5,1 Z M1,1 L2,2', 2]);
});
