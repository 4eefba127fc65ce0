/*
 * Tests boolean operations, bounds, strokes, offsets and the kit's memory, mostly by comparing
 * filled areas, since the same shape can be written as many different paths. The kit is loaded
 * once before all tests, as the functions under test need it ready. The memory test then repeats
 * the same kinds of operation many times and looks for blocks that were not given back.
 */
import { beforeAll, describe, expect, test, vi } from 'vitest';
import { loadPathGeometryKit, pathKit, withKitPaths } from '../kit/path-kit';
import { BoolComputeService, BoolOp, boolOp, type PathInfo } from './bool-op';
import { FillRule } from './fill-rule';
import { getPathBounds, getPathDataBounds, toKitStrokeOptions } from './kit-paths';
import { pathArea } from './path-area';
import { PathData, parsePathString } from './path-data';
import { getPathSizeLimitMatrix } from './path-size-limit';

beforeAll(loadPathGeometryKit);

/**
 * The sides are relative, so all squares run in the same direction. By default one fills 100.
 */
const square = (x: number, y: number, side = 10) => `M${x},${y}h${side}v${side}h${-side}Z`;

describe('boolean operations', () => {
  const shapes: PathInfo[] = [[square(0, 0)], [square(5, 0)], [square(0, 5)]];

  // The squares share the 5 × 5 area from 5,5 to 10,10, hence 25 for the intersection. XOR keeps
  // what is covered an odd number of times: 25 + 50 + 50 covered once, and the 25 covered by all
  // three.
  test.each([
    [BoolOp.UNION, 200],
    [BoolOp.INTERSECTION, 25],
    [BoolOp.XOR, 150],
    [BoolOp.DIFFERENCE, 25],
    [BoolOp.REVERSE_DIFFERENCE, 50],
  ])('%s of three squares fills %i', (op, area) => {
    const { dPath, fillRule } = boolOp({ op, pathInfos: shapes });
    expect(pathArea(dPath, fillRule)).toBeCloseTo(area, 3);
  });

  test('an odd number of many shapes loses none', () => {
    // Each square overlaps the next by 2, so 36 of them add 80 each and one adds its full 100.
    // Losing a square at the end would cost 80, far more than the tolerance.
    const row = Array.from({ length: 37 }, (_, index): PathInfo => [square(index * 8, 0)]);
    const { dPath, fillRule } = boolOp({ op: BoolOp.UNION, pathInfos: row });
    expect(pathArea(dPath, fillRule)).toBeCloseTo(36 * 80 + 100, 1);
  });

  test('a union of shapes with nearly the same edge is no smaller than they are', () => {
    const skull =
      'M54.8971 0L107.6 46L76 90L55 95L10 69C4 62 2.23 53.67 2.2299 46.084C2.23 17 26 0 54.897 0.0004Z';
    const face = 'M76 90L9 68C4 62 2.23 53.67 2.2299 46.0834C2 17 26 0 54.897 0L107.6 46.1Z';
    const { dPath, fillRule } = boolOp({ op: BoolOp.UNION, pathInfos: [[skull], [face]] });
    // A union can't be smaller than one of its shapes, so a smaller area means that the kit lost a
    // part along the nearly equal edges.
    expect(pathArea(dPath, fillRule)).toBeGreaterThan(pathArea(skull));
  });

  test('transforms and fill rules of the shapes count', () => {
    const nested = `${square(0, 0)}${square(2, 2, 6)}`;
    const fill = (fillRule: FillRule) => {
      // The shape's own matrix doubles its width to 20, and the common matrix then moves
      // everything by 50. The shapes reach from 0 to 110 before that move, which gives the
      // expected bounds.
      const result = boolOp({
        op: BoolOp.UNION,
        pathInfos: [[nested, [2, 0, 0, 0, 1, 0, 0, 0, 1], fillRule], [square(100, 0)]],
        matrix: [1, 0, 50, 0, 1, 0, 0, 0, 1],
      });
      expect(getPathBounds(result.dPath)).toEqual({ x: 50, y: 0, width: 110, height: 10 });
      return pathArea(result.dPath, result.fillRule);
    };
    // With even-odd the inner square is a hole: 100 - 36 = 64, doubled by the matrix. With nonzero
    // both squares run the same way, so the hole is filled and 200 + 100 remain.
    expect(fill(FillRule.EVENODD)).toBeCloseTo(2 * 64 + 100, 3);
    expect(fill(FillRule.NONZERO)).toBeCloseTo(300, 3);
  });

  test('what cannot be read is skipped, and nothing readable is an empty path', () => {
    const nothing = { dPath: '', fillRule: 'evenodd' };
    expect(boolOp({ op: BoolOp.UNION, pathInfos: [] })).toEqual(nothing);
    expect(boolOp({ op: BoolOp.UNION, pathInfos: [['nonsense']] })).toEqual(nothing);
    // The unreadable first shape doesn't count as an empty one to subtract from. The next readable
    // shape takes its place and stays whole.
    const { dPath } = boolOp({ op: BoolOp.DIFFERENCE, pathInfos: [['nonsense'], [square(0, 0)]] });
    expect(pathArea(dPath)).toBeCloseTo(100);
  });

  test('a cancelled task gives no late result', async () => {
    const service = new BoolComputeService();
    const pathInfos: PathInfo[] = [[square(0, 0)]];
    const task = service.bool({ op: BoolOp.UNION, pathInfos });
    const running = task.runTask();
    // The task is already started here, so its promise has to reject instead of delivering the
    // result. The same service must still be able to run another task afterwards.
    task.cancelTask();
    await expect(running).rejects.toThrow('cancelled');
    await expect(service.bool({ op: BoolOp.UNION, pathInfos }).runTask()).resolves.toEqual(
      boolOp({ op: BoolOp.UNION, pathInfos }),
    );
  });
});

// The control points reach down to y = 10, but the curve only to 3/4 of that, 7.5, at its middle.
// The matrix doubles x and adds 5, so 0 to 10 becomes 5 to 25.
test('bounds hold the control points or, when tight, the curve only', () => {
  const curve = 'M0,0C0,10 10,10 10,0';
  const matrix = { a: 2, b: 0, c: 0, d: 1, tx: 5, ty: 0 };
  for (const path of [curve, parsePathString(curve)]) {
    expect(getPathDataBounds(path)).toEqual({ x: 0, y: 0, width: 10, height: 10 });
    expect(getPathDataBounds(path, { matrix, isTight: true })).toEqual({
      x: 5,
      y: 0,
      width: 20,
      height: 7.5,
    });
  }
  // Empty text and undefined return before the kit is used, while the kit itself has to refuse the
  // nonsense.
  for (const empty of ['', 'nonsense', undefined]) {
    expect(getPathDataBounds(empty)).toEqual({ x: 0, y: 0, width: 0, height: 0 });
  }
});

test('a path that is too large gets a matrix into the limit', () => {
  const dPath = 'M10,10h200v100h-200Z';
  // The longer side of 200 has to shrink to 100, so the scale is 0.5. The corner at 10,10 would
  // land at 5,5, and the shift by -5 brings it to the origin.
  const matrix = { a: 0.5, b: 0, c: 0, d: 0.5, tx: -5, ty: -5 };
  expect(getPathSizeLimitMatrix({ dPath, maxSize: 100 })).toEqual(matrix);
  expect(getPathSizeLimitMatrix({ dPath, maxSize: 300 })).toBeUndefined();
  // A path without width gets no matrix, even though its height is over the limit.
  expect(getPathSizeLimitMatrix({ dPath: 'M0,0V500', maxSize: 100 })).toBeUndefined();
});

test('stroke options are translated, and missing ones left to the kit', () => {
  const { StrokeCap, StrokeJoin } = pathKit();
  // A join with an unknown name becomes a miter. Width and miter limit weren't given and must not
  // show up as values.
  expect(toKitStrokeOptions({ cap: 'square', join: 'wavy' })).toEqual({
    cap: StrokeCap.SQUARE,
    join: StrokeJoin.MITER,
  });
});

test('a stroke becomes its outline', () => {
  const line = () => parsePathString('M0,0H10');
  const area = (path: PathData) => pathArea(path.toString());
  // A line of 10 with width 2 fills 20. Square caps add half the width at both ends, which makes
  // 12 × 2 = 24.
  expect(area(line().stroke({ width: 2 }))).toBeCloseTo(20);
  expect(area(line().stroke({ width: 2, cap: 'square', simplifyIntersect: true }))).toBeCloseTo(24);
  expect(line().stroke({ width: 0 }).toString()).toBe('');
});

// The dot is 2 across and so smaller than a stroke of twice its offset, 4, which can leave a hole
// in the middle. The heart has sharp corners and a tiny offset instead.
test.each([
  ['a dot', 2, 'M-1,0a1,1 0 1 1 2,0a1,1 0 1 1 -2,0Z'],
  ['a heart', 0.05, 'M10,20C14,14 20,10 20,6C20,2 12,0 10,4C8,0 0,2 0,6C0,10 6,14 10,20Z'],
])('%s that grows by %f mm gets neither holes nor splinters', (_, offset, path) => {
  const grown = parsePathString(path).offsetPath(offset, { join: 'round' });
  // Any hole or splinter would be a contour of its own, so a single one proves that there are
  // none.
  expect([...grown.iterateContours()]).toHaveLength(1);
});

test('a rounded rectangle has no larger radius than half its side', () => {
  const path = new PathData();
  path.roundRect(0, 0, 40, 20, 50);
  // The radius of 50 is limited to 20 across and 10 down, so the shape becomes an ellipse, and its
  // path starts in the middle of the top side.
  expect(path.commands[0]!.values).toEqual([20, 0]);
  expect(path.commands).toHaveLength(10);
  expect(pathArea(path.toString())).toBeCloseTo(Math.PI * 20 * 10, 0);
});

describe('the memory of the kit', () => {
  /** The address of a large block. It is further back if smaller blocks weren't freed. */
  const freeBlock = () => {
    const kit = pathKit();
    const address = kit._malloc(1 << 20);
    kit._free(address);
    return address;
  };
  // One round counts as five operations: offset, stroke, bounds, boolean operation and a callback
  // that fails. The loops below divide by 5 for that reason.
  const work = () => {
    const path = parsePathString(square(0, 0));
    path.offsetPath(1, { join: 'round' });
    path.stroke({ width: 1, simplifyIntersect: true });
    getPathDataBounds(path);
    boolOp({ op: BoolOp.DIFFERENCE, pathInfos: [[square(0, 0)], [path.toPathKitCmds()], ['nonsense']] });
    // The path is already kept when the error is thrown, so it has to be freed on this way out,
    // too.
    const failing = () =>
      withKitPaths((keep, kit) => {
        keep(kit.FromSVGString(square(0, 0)));
        throw new Error('no');
      });
    expect(failing).toThrow('no');
  };

  test('is the same after 10,000 operations as after 100', () => {
    // The first rounds let the heap grow to its working size. Only growth after that would point
    // to blocks that were never freed.
    for (let count = 0; count < 100 / 5; count++) work();
    const before = [freeBlock(), pathKit().HEAPU8.length];
    for (let count = 0; count < 10_000 / 5; count++) work();
    expect([freeBlock(), pathKit().HEAPU8.length]).toEqual(before);
  });
});

test('loading answers every caller with the one kit', async () => {
  const kit = pathKit();
  const warn = vi.spyOn(console, 'warn');
  // Two calls at the same time, with the kit already loaded, must neither replace it nor cause a
  // warning.
  await Promise.all([loadPathGeometryKit(), loadPathGeometryKit()]);
  expect(pathKit()).toBe(kit);
  expect(warn).not.toHaveBeenCalled();
  warn.mockRestore();
});
