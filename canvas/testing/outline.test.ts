/*
 * Runs outline requests on a real canvas and checks what is computed, when a result becomes the
 * preview and what confirming adds to the design. generateOutline is asynchronous and leaves its
 * result in tempOutline; confirmOutline turns it into records that one undo removes together.
 * Several tests confirm, clear, delete or destroy between the request and its await, so the order
 * of those calls is the very thing they test.
 */
import { beforeAll, expect, it } from 'vitest';
import type { PathRecord } from '../displays/path-display';
import { pathArea } from '../geometry/path-area';
import { loadPathGeometryKit } from '../kit/path-kit';
import { CanvasDriver } from './driver';

beforeAll(loadPathGeometryKit);

/**
 * Each square is 20 wide and 30 lies between them, so together they span 70 by 20, and outward
 * offsets below 15 keep them apart.
 */
const squares = [0, 50].map((x, at) => ({
  type: 'PATH',
  id: `square-${at}`,
  dPath: 'M0,0h20v20h-20Z',
  x,
  y: 0,
}));

it('tries outlines out, and takes the last one into the design as one step', async () => {
  const driver = new CanvasDriver().load(squares);
  const { canvas } = driver;
  // Not awaited here, so it is still under way when the next request starts. Its result must not
  // replace the newer preview.
  const older = canvas.generateOutline({ query: 'all', offset: 4, join: 'miter' });
  await canvas.generateOutline({ query: 'all', offset: 2, join: 'miter', dir: ['inner', 'external'] });
  await older;
  expect(canvas.tempOutline).toHaveLength(2);
  expect(driver.records()).toHaveLength(2);

  // Selected before confirming because undo has to bring this selection back, besides removing the
  // two new records.
  canvas.selectSpecDisplays(['square-1']);
  canvas.confirmOutline();
  const [, , inner, outer] = driver.records();
  // The inner box runs from 0 + 2 to 70 - 2, hence width 66; the outer one runs from -2 to 72,
  // hence 74.
  expect(inner).toMatchObject({ x: 2, y: 2, width: 66, height: 16 });
  expect(outer).toMatchObject({ x: -2, y: -2, width: 74, height: 24 });
  expect(canvas.selected).toHaveLength(2);
  canvas.undo();
  expect(canvas.selected.map(({ id }) => id)).toEqual(['square-1']);
  expect(driver.records()).toHaveLength(2);
  canvas.redo();
  expect(driver.records()).toHaveLength(4);
  driver.destroy();
});

it('keeps the holes when the host asks for another distance with the same options', async () => {
  // The hole runs in the same direction as the square.
  const frame = { type: 'PATH', id: 'frame', dPath: 'M0,0H100V100H0ZM20,20H80V80H20Z', fillRule: 'evenodd' };
  const { canvas } = new CanvasDriver().load([{ ...frame, x: 0, y: 0 }]);
  const options = { query: 'all', offset: 2, join: 'miter' } as const;
  await canvas.generateOutline(options);
  const { outlinePath } = await canvas.generateOutline({ ...options, offset: 5 });
  // The square grows from 100 to 110 and the hole shrinks from 60 to 50, which leaves 12100 - 2500
  // = 9600. Without the evenodd rule the hole would count as filled, since it runs the same way as
  // the square.
  expect(pathArea(outlinePath[0]!)).toBeCloseTo(110 ** 2 - 50 ** 2);
  canvas.destroy();
});

it.each<[string, (canvas: CanvasDriver['canvas']) => void]>([
  ['it was cleared', (canvas) => canvas.clearOutline()],
  [
    'another project was opened',
    (canvas) => {
      const project = canvas.exportCanvasProjectJSON();
      canvas.removeElements(['square-0', 'square-1'], true);
      canvas.importCanvasProjectJSON(project);
    },
  ],
  ['the canvas was closed', (canvas) => canvas.destroy()],
])('shows nothing that arrives after %s', async (_, end) => {
  const { canvas } = new CanvasDriver().load(squares);
  const late = canvas.generateOutline({ query: 'all', offset: 2 });
  // Runs before the request is awaited. In the last case it already destroys the canvas, so the
  // destroy at the end is a second one and must do no harm.
  end(canvas);
  await late;
  expect(canvas.tempOutline).toBeUndefined();
  canvas.destroy();
});

it('takes the distance that was set last, though it is confirmed and closed before that is computed', async () => {
  const driver = new CanvasDriver().load(squares);
  const { canvas } = driver;
  await canvas.generateOutline({ query: 'all', offset: 2, join: 'miter' });
  const late = canvas.generateOutline({ query: 'all', offset: 5, join: 'miter' });
  canvas.confirmOutline();
  canvas.clearOutline();
  await late;
  // The slice skips the two squares. What was added has offset 5 (70 + 10 wide, 20 + 10 high),
  // although the preview had offset 2 when it was confirmed.
  expect(driver.records().slice(2)).toMatchObject([{ x: -5, y: -5, width: 80, height: 30 }]);
  expect(canvas.tempOutline).toBeUndefined();
  driver.destroy();
});

it('does not change the next preview when it was confirmed before that and arrives late', async () => {
  const driver = new CanvasDriver().load(squares);
  const { canvas } = driver;
  const late = canvas.generateOutline({ query: 'all', offset: 5 });
  canvas.confirmOutline();
  canvas.drawOutline('M0 0H9V9Z');
  await late;
  canvas.confirmOutline();
  expect(driver.records().slice(2)).toMatchObject([{ width: 80 }, { width: 9 }]);
  driver.destroy();
});

it('is made of all shapes, though some are deleted meanwhile', async () => {
  const { canvas } = new CanvasDriver().load(squares);
  const { pathStrings, pathOrigin } = canvas.displaysToPathString(canvas.getViewportDisplayObjects());
  const computing = canvas.getOutlinePath({ dataSource: pathStrings, pathOrigin, offset: 2, join: 'miter' });
  canvas.removeElements(['square-0', 'square-1'], true);
  const { outlinePath } = await computing;
  // Both squares lie in one path; each grows to 24 by 24, which makes 2 * 576 = 1152.
  expect(pathArea(outlinePath[0] ?? '')).toBeCloseTo(2 * 24 ** 2);
  canvas.destroy();
});

it('is computed once when it is asked for twice at the same time', async () => {
  const { canvas } = new CanvasDriver().load(squares);
  const ask = () => canvas.generateOutline({ query: 'all', offset: 2, toSaveResult: true });
  const [first, second] = await Promise.all([ask(), ask()]);
  expect(second.outlinePath).toBe(first.outlinePath);
  canvas.destroy();
});

it('sends the outline worker the data of the shapes with their place and turn', () => {
  const driver = new CanvasDriver().load([{ ...squares[1]!, angle: 90, scale: { x: 2, y: 1 } }]);
  const displays = driver.canvas.getViewportDisplayObjects();
  const { vectorDisplays } = driver.canvas.getOutlineVectorData(displays, 0);
  expect(vectorDisplays).toMatchObject([{ type: 'PATH', angle: 90, scale: { x: 2, y: 1 }, x: 50, y: 0 }]);
  const { closePathPointsList, openPathPointsList } = driver.canvas.getOutlineVectorData(displays, 1);
  expect(openPathPointsList).toEqual([]);
  // The corner (20, 0) is scaled to (40, 0), turned by 90 degrees to (0, 40) and moved to (50,
  // 40). closeTo is needed because the cosine of 90 degrees is not exactly 0 in floating point.
  expect(closePathPointsList![0]![1]).toEqual({ x: expect.closeTo(50), y: expect.closeTo(40) });
  driver.destroy();
});

it.each(['evenodd', 'nonzero'] as const)(
  'an outline leaves the holes of a shape open (%s)',
  async (fillRule) => {
    // The hole runs in the opposite direction to the square, so both fill rules leave it open.
    const dPath = 'M0,0H100V100H0ZM20,20V80H80V20Z';
    const driver = new CanvasDriver().load([{ type: 'PATH', id: 'frame', dPath, fillRule, x: 0, y: 0 }]);
    const { canvas } = driver;
    const options = { query: 'all', offset: 5, keepInner: true, join: 'miter' } as const;
    const { outlinePath } = await canvas.generateOutline({ ...options, dir: ['inner', 'external'] });
    // Like any path without a fill rule.
    expect(outlinePath.map((text) => Math.round(pathArea(text)))).toEqual([
      90 ** 2 - 70 ** 2,
      110 ** 2 - 50 ** 2,
    ]);
    canvas.confirmOutline();
    const added = driver.records().slice(1) as PathRecord[];
    // Inwards the square shrinks to 90 and the hole grows to 70: 8100 - 4900 = 3200. Here each
    // record's own fill rule is used, so the hole must stay open under that too.
    expect(added.map(({ dPath, fillRule }) => Math.round(pathArea(dPath, fillRule)))).toEqual([3200, 9600]);
    driver.destroy();
  },
);
