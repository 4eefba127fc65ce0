/*
 * Grows and shrinks shapes and checks the area of the result, since the same outline can be
 * written with different points. Areas are taken with the fill rule that comes with a result, as
 * it decides whether an inner contour is a hole. The first table runs each shape through the
 * synchronous and the asynchronous way, which must agree exactly. Later tests cover when an
 * outline is traced instead, how several shapes are put together, and what happens when the
 * service fails. The kit has to be loaded before any of them.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import { loadPathGeometryKit } from '../kit/path-kit';
import { sampleFontData } from '../text/sample-font';
import { BoolComputeService, BoolOp, type BoolOperation, boolOp } from './bool-op';
import { FillRule } from './fill-rule';
import { pathArea } from './path-area';
import { parsePathString } from './path-data';
import { isUsePotrace, offsetPath, offsetPathSync, type PathObject } from './path-offset';
import { getOutlinePath, getOutlinePathSync } from './path-outline';
import { runNow } from './steps';
import { uniteWhole } from './whole-union';

beforeAll(loadPathGeometryKit);

const SQUARE = 'M0,0H40V40H0Z';
/**
 * The inner square runs the other way round, so it is a hole under both the nonzero and the
 * even-odd rule.
 */
const RING = `${SQUARE}M10,10V30H30V10Z`;

// An offset acts on both sides: 40 grown by 2 is 40 + 2 * 2 = 44, while a hole of 20 shrinks to
// 16. The overlapping bars form a T, of which a bar of 36 by 6 and a stem of 6 by 30 are left. The
// open line gets a stroke of twice the offset, 40 * 4 = 160, with nothing added at its ends.
test.each([
  ['a square grows', SQUARE, 2, true, 44 * 44],
  ['a square that only ends where it begins grows at this corner, too', 'M0,0H40V40H0V0', 2, true, 44 * 44],
  ['a square shrinks', SQUARE, -2, true, 36 * 36],
  ['bars that overlap shrink as one', 'M0,0H40V10H0ZM15,5H25V40H15Z', -2, true, 36 * 6 + 6 * 30],
  ['a hole shrinks', RING, 2, true, 44 * 44 - 16 * 16],
  ['a hole is filled', RING, 2, false, 44 * 44],
  ['nothing changes', RING, 0, false, 1600 - 400],
  ['an open path becomes its stroke', 'M0,0H40', 2, true, 160],
  ['an open path has nothing to lose', 'M0,0H40', -2, true, 0],
  ['a small shape grows', 'M0,0H4V4H0Z', 0.5, true, 25],
])('%s', async (_, text, offset, keepInner, area) => {
  const path: PathObject = { data: parsePathString(text) };
  const options = { offset, keepInner };
  const now = offsetPathSync(path, { ...options, usePotrace: false });
  expect(pathArea(now.dPath, now.fillRule)).toBeCloseTo(area, 1);
  // The service may change how the work is done, but not the path text or the fill rule.
  expect(await offsetPath(path, { ...options, boolService: new BoolComputeService() })).toEqual(now);
});

/**
 * A circle of radius 1 around 1,0. It is left without a Z so that a row can close it or go on from
 * 0,0 with a second circle.
 */
const DOT = 'M0,0a1,1 0 1 1 2,0a1,1 0 1 1 -2,0';

// The two bars grow to 6 by 24 each and overlap by 1, so together they cover 11 by 24. The small
// square becomes 5 by 5 and touches neither.
test.each([
  ['a dot grows as a whole, and stays round', `${DOT}Z`, 10, Math.PI * 11 ** 2],
  ['a dot is gone when it shrinks', `${DOT}Z`, -10, 0],
  // Two circles of radius 3.1, whose centres lie 2 apart.
  ['an eight grows around both halves', `${DOT}a1,1 0 1 0 -2,0a1,1 0 1 0 2,0Z`, 2.1, 42.4],
  // As in words that are mirrored: beside the dot of an "i", each letter is grown by itself.
  ['bars grow together whichever way they run', 'M0,0H2V20H0ZM5,0V20H7V0ZM30,0h1v1h-1Z', 2, 11 * 24 + 5 * 5],
])('a shape that is smaller than the offset: %s', (_, text, offset, area) => {
  const small = { data: parsePathString(text) };
  const { dPath, fillRule } = offsetPathSync(small, { offset, keepInner: true, usePotrace: false });
  expect(pathArea(dPath, fillRule)).toBeCloseTo(area, 0);
});

test.each([
  [50, -1],
  [10, 0],
])('a round lid with a radius of %i mm gets as much room on all sides', (radius, digits) => {
  const circle = `M0,${radius}a${radius},${radius} 0 1 1 ${2 * radius},0a${radius},${radius} 0 1 1 ${-2 * radius},0Z`;
  // The area at offset 0 is subtracted, so that an error in the circle itself doesn't count as
  // room. The ring between the radii r and r + 0.1 has the area (2 * r + 0.1) * 0.1 * PI.
  const areas = [0, 0.1].map((offset) => {
    const { dPath, fillRule } = offsetPathSync(
      { data: parsePathString(circle) },
      { offset, keepInner: true },
    );
    return pathArea(dPath, fillRule);
  });
  expect(areas[1]! - areas[0]!).toBeCloseTo((2 * radius + 0.1) * Math.PI * 0.1, digits);
});

// Each side adds 40 * 2. Round joins add four quarters of a circle of radius 2, bevels four
// triangles of area 2.
test.each([
  [2, { join: 'round' }, 40 * 40 + 4 * 40 * 2 + Math.PI * 4],
  [2, { join: 'bevel' }, 40 * 40 + 4 * 40 * 2 + 4 * 2],
  [-2, {}, 36 * 36],
  [0, {}, 1600],
])('a path offsets itself by %d', (offset, options, area) => {
  const path = parsePathString(SQUARE);
  expect(pathArea(path.offsetPath(offset, options).toString())).toBeCloseTo(area, 1);
  const twice = { a: 2, b: 0, c: 0, d: 2, tx: 0, ty: 0 };
  // The matrix comes before the offset, which therefore isn't scaled: 2 * 40 + 2 * 2 = 84, not 88.
  expect(path.offsetPath(offset, {}, twice).getCurveBounds().width).toBeCloseTo(80 + 2 * offset, 3);
  // offsetPath works on a clone, so the path itself must come out unchanged.
  expect(path.toString()).toBe('M0,0L40,0L40,40L0,40Z');
});

test('an outline with cut-off corners goes all around a round letter', () => {
  const letter = parsePathString(sampleFontData.glyphData.O.dPath);
  // A miter limit of 1 cuts off corners just as a bevel does. Along a smooth curve, all three
  // joins should give the same area once it is rounded.
  const [round, ...cutOff] = [{ join: 'round' }, { join: 'bevel' }, { miterLimit: 1 }].map((options) =>
    Math.round(pathArea(letter.offsetPath(3, options).toString())),
  );
  expect(cutOff).toEqual([round, round]);
});

test.each([
  ['a small offset', 10, 10, 1, 'PATH', false],
  ['a large offset', 10, 10, 4, 'PATH', true],
  ['an offset that is large against one side only', 10, 20, 4, 'PATH', false],
  ['a shape of its own kind', 10, 10, 4, 'RECT', false],
])('whether an outline is traced from a picture: %s', (_, width, height, offset, type, expected) => {
  const path = { data: parsePathString(SQUARE) };
  // The path is the same in each row, so only the offset and the display can change the answer.
  // Both sides have to be small against the offset.
  expect(isUsePotrace({ path, offset, display: { type, width, height } })).toBe(expected);
});

test('the outline of a letter has no notches', () => {
  // The foot of an A, reduced to what made the kit lose a part of the stroke.
  const dataSource =
    'M4,3Q27,-7 24,-7Q21.34,-2.01 21.34,-0.3Q21.3,0.9 22.1,0.9Q23.1902,0.1778 23.2918,0.1778Q23,0 23,0Q23.3426,0.1778 23.2918,0.1778Q23.1648,0.635 22.5425,1.0033Q21.9,1.4 21.2,1.4Q20,-3 22,-7';
  const [outline] = getOutlinePathSync({
    ...{ dataSource, pathOrigin: [{ type: 'TEXT', width: 20, height: 15 }], offset: 1, join: 'round' },
  }).outlinePath;
  expect(pathArea(outline!)).toBeCloseTo(71.4, 1);
});

test('a union that lost a letter is made again', () => {
  let tries = 0;
  // The first call leaves out the first letter, later calls get both. Keeping the first result
  // would give 81 instead of 153, as the letters overlap by 1.
  const compute = ({ pathInfos, ...operation }: BoolOperation) =>
    boolOp({ ...operation, pathInfos: pathInfos.slice(tries++ ? 0 : 1) });
  const letters = ['M0 0H9V9H0Z', 'M8 0H17V9H8Z'].map((dPath) => ({ dPath, fillRule: FillRule.NONZERO }));
  const { dPath, fillRule } = runNow(uniteWhole(letters, compute));
  expect(pathArea(dPath, fillRule)).toBeCloseTo(17 * 9, 3);
});

test('dense paths are traced', () => {
  const zigzag = (commands: number) =>
    `M0,0${'L9,9L0,9'.repeat(250)}`.split('L').slice(0, commands).join('L');
  // No display is given, so the number of commands decides: 500 are still left to the kit, 501 are
  // not.
  const isTraced = (commands: number) =>
    isUsePotrace({ path: { data: parsePathString(zigzag(commands)) }, offset: 1 });
  expect([isTraced(500), isTraced(501)]).toEqual([false, true]);
});

test('a star of many crossing lines is traced when it shrinks, as the kit would be busy for minutes', () => {
  // Each corner lies almost half a turn from the one before, so the lines run close to the centre
  // and cross nearly all the others. With about a hundred commands, the path is far below the
  // limit for dense paths.
  const corners = Array.from({ length: 101 }, (_, at) => {
    const angle = (at * 50 * 2 * Math.PI) / 101;
    return `${50 * Math.cos(angle)},${50 * Math.sin(angle)}`;
  });
  const getStrokePathByPotrace = vi.fn(() => parsePathString(SQUARE));
  const star: PathObject = { data: parsePathString(`M${corners.join('L')}Z`), fillRule: 'evenodd' };
  // Tracing is turned off here, yet the given function must be called. What it returns doesn't
  // matter to this test.
  offsetPathSync(star, { offset: -1, usePotrace: false, getStrokePathByPotrace });
  expect(getStrokePathByPotrace).toHaveBeenCalledOnce();
});

test('inner outlines come first, and shapes that are no path text are skipped', async () => {
  const options = {
    dataSource: [SQUARE, 7, 'M50,0h9v9h-9Z'],
    offset: 1,
    dir: ['external', 'inner'] as ['external', 'inner'],
  };
  const { outlinePath } = getOutlinePathSync(options);
  // Each text holds both shapes. Although 'external' is asked for first, the smaller areas of the
  // inner outlines lead.
  expect(outlinePath.map((text) => Math.round(pathArea(text)))).toEqual([38 * 38 + 7 * 7, 42 * 42 + 11 * 11]);
  expect(await getOutlinePath({ ...options, boolService: new BoolComputeService() })).toEqual({
    outlinePath,
  });
  expect(getOutlinePathSync({ dataSource: [] })).toEqual({ outlinePath: [] });
});

test.each([
  [
    'outlined',
    (dataSource: string[], boolService: BoolComputeService) => {
      return getOutlinePath({ dataSource, offset: 1, boolService });
    },
  ],
  [
    'united',
    (texts: string[], service: BoolComputeService) => {
      return service.bool({ op: BoolOp.UNION, pathInfos: texts.map((text) => [text]) }).runTask();
    },
  ],
])('a job can be cancelled while many shapes are being %s', async (_, compute) => {
  // The shapes are 9 wide and start 30 apart, so they stay separate even when grown by 1.
  const shapes = Array.from({ length: 1000 }, (_, at) => `M${30 * at},0q9,9 9,20h-9Z`);
  let isOver = false;
  const computing = compute(shapes, new BoolComputeService()).finally(() => {
    isOver = true;
  });
  // Work done in one go would be over before this callback runs. That it isn't shows that the
  // event loop gets a turn in between, which is when a request to cancel could arrive.
  await new Promise((resolve) => setImmediate(resolve));
  expect(isOver).toBe(false);
  // Waiting for the end keeps the work from running on into the next test.
  await computing;
});

test('a failing service is logged and gives no outline', async () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {});
  const boolService = {
    bool: () => ({ runTask: () => Promise.reject(new Error('gone')), cancelTask: () => {} }),
  };
  // The rejection must not reach the caller, who gets an empty list as if there were no shapes.
  expect(await getOutlinePath({ dataSource: SQUARE, offset: 1, boolService })).toEqual({ outlinePath: [] });
  expect(error).toHaveBeenCalledWith(expect.anything(), '[getOutlinePath] error', expect.any(Error));
  error.mockRestore();
});
