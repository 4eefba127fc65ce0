import { canvasReady, KCanvas } from '@/canvas';
import type { Bench } from './measure';
import { shapeRecords, smoothShapes } from './shape-scenes';

const SHAPES = 10_000;
const LIMIT_MS = 4;
const SIDE = 300;
const HAND = { pointerId: 1, pointerType: 'touch', button: 0, source: { nativeEvent: {} } };
const KEYS = { shiftKey: false, ctrlKey: false, altKey: false, metaKey: false };

/** Nobody taps sooner after a design has appeared. */
const GLANCE_MS = 500;

const RECORDS = shapeRecords(smoothShapes(SHAPES)).map((record, index) => ({
  ...record,
  x: (index * 37) % SIDE,
  y: (index * 101) % SIDE,
}));

/** Each canvas has only one first tap. */
async function firstTap(): Promise<number> {
  const canvas = new KCanvas({
    appConfig: { width: 400, height: 400, resolution: 1 },
    viewportConfig: { worldWidth: SIDE, worldHeight: SIDE },
  });
  await canvas.ready;
  canvas.addDisplayToContainerByJSON(RECORDS);
  canvas.start();
  await new Promise((resolve) => setTimeout(resolve, GLANCE_MS));
  const touch = (phase: 'down' | 'up') =>
    canvas.pointers.handle(
      { phase, ...HAND, ...KEYS } as never,
      canvas.viewport.toScreen({ x: SIDE / 2, y: SIDE / 2 }),
    );
  const started = performance.now();
  touch('down');
  touch('up');
  const ms = performance.now() - started;
  if (canvas.selected.length === 0) throw new Error('The tap has selected nothing.');
  canvas.destroy();
  return ms;
}

export const bench: Bench = {
  title: `the first tap among ${SHAPES.toLocaleString('en')} shapes, against ${LIMIT_MS} ms`,
  limit: 1,
  rounds: 5,
  async prepare() {
    await canvasReady;
    return { baseline: () => ({ ms: LIMIT_MS }), subject: async () => ({ ms: await firstTap() }) };
  },
};
