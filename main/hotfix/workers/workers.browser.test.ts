/*
 * Calls one operation of each of the eight worker clients at the same time and compares the
 * answers by position, so calls and expected values must stay in the same order. The device socket
 * has a client of another kind and gets its own test, which also ends it.
 */
import { afterAll, expect, test } from 'vitest';
import { dxfText } from './dxf/dxf-samples';
import * as workers from './index';

// Tests whether each worker starts in a browser and finds the modules that it loads. Its results are tested elsewhere.

const { cacheWorker, cameraWorker, outlineWorker, pathSimplifyWorker } = workers;
const { shapeMatchWorker, svgPathCombinedWorker, dxfWorker, potraceWorker } = workers;
const all = [
  ...[cacheWorker, cameraWorker, outlineWorker, pathSimplifyWorker],
  ...[shapeMatchWorker, svgPathCombinedWorker, dxfWorker, potraceWorker],
];
// Ends the workers at once instead of leaving them to their idle time.
afterAll(() => {
  for (const worker of all) worker.stop();
});

const SQUARE = 'M0 0L10 0L10 10L0 10Z';
/**
 * Opaque white pixels with four bytes each, in a new array for every call, so that a caller may
 * change its own.
 */
const white = () => new Uint8ClampedArray(20 * 20 * 4).fill(255);

test('all workers answer', async () => {
  const size = { width: 20, height: 20 };
  const answers = await Promise.all([
    cacheWorker.call('fetchProjectCacheUpdateInfo', [[], '{"canvas":[]}']),
    cameraWorker.call('identifyCircleCode', { ...size, rgbArr: new Uint8Array(20 * 20 * 3) }),
    outlineWorker.call('genVectorCloseSvg', { svg: SQUARE, offset: 1 }),
    pathSimplifyWorker.call('simplifyPath', [SQUARE, 0.1, 0, 2]),
    shapeMatchWorker.call('getShapeMatchResult', {
      displaysJSON: [],
      options: { x: 0, y: 0, w: 20, h: 20, bitmap: white() },
    }),
    svgPathCombinedWorker.call('combinedPath', [[]]),
    dxfWorker.call('preprocess', dxfText({ entities: [['CIRCLE', 8, '0', 10, 0, 20, 0, 40, 5]] })),
    potraceWorker.call('imageDataToBitmap', [{ data: white().fill(0, 0, 3) }, 10, 20, 20]),
  ]);
  // The circle of radius 5 gives a width of 10 mm. The key "0,0,0" comes from `fill(0, 0, 3)`,
  // which turns only the first pixel black.
  expect(answers).toEqual([
    { projectData: { canvas: [] }, waitingStableResources: [] },
    { code: null },
    expect.stringContaining('<path d="M'),
    expect.stringMatching(/^M0 0/),
    [],
    [],
    expect.objectContaining({ svg: expect.stringContaining('width="10mm"') }),
    { '0,0,0': expect.objectContaining({ w: 20, h: 20 }) },
  ]);
});

test('a device that cannot be reached fails the opening of its socket', async () => {
  const socket = workers.createSocketClient();
  const notices: string[] = [];
  // Added before the socket is opened, so it hears both notices; the "close" notice is what makes
  // `open` fail.
  socket.listen(({ type }) => notices.push(type));
  await expect(socket.open('ws://127.0.0.1:9')).rejects.toThrow('failed');
  expect(notices).toEqual(['error', 'close']);
  socket.end();
});
