import { canvasReady, KCanvas } from '@/canvas';
import type { Bench } from './measure';
import { shapeRecords, smoothShapes } from './shape-scenes';

const SHAPES = 10_000;
const LIMIT_MS = 2;
const SIDE = 300;
const HAND = { pointerId: 1, pointerType: 'touch', button: 0, source: { nativeEvent: {} } };
const KEYS = { shiftKey: false, ctrlKey: false, altKey: false, metaKey: false };

/** Nobody taps sooner after a design has appeared. */
const GLANCE_MS = 500;

export const bench: Bench = {
  title: `the first tap among ${SHAPES.toLocaleString('en')} shapes, against ${LIMIT_MS} ms`,
  limit: 1,
  // The second one is no longer the first.
  rounds: 1,
  async prepare() {
    await canvasReady;
    const canvas = new KCanvas({
      appConfig: { width: 400, height: 400, resolution: 1 },
      viewportConfig: { worldWidth: SIDE, worldHeight: SIDE },
    });
    await canvas.ready;
    const records = shapeRecords(smoothShapes(SHAPES)).map((record, index) => ({
      ...record,
      x: (index * 37) % SIDE,
      y: (index * 101) % SIDE,
    }));
    canvas.addDisplayToContainerByJSON(records);
    canvas.start();
    await new Promise((resolve) => setTimeout(resolve, GLANCE_MS));
    const touch = (phase: 'down' | 'up') =>
      canvas.pointers.handle(
        { phase, ...HAND, ...KEYS } as never,
        canvas.viewport.toScreen({ x: SIDE / 2, y: SIDE / 2 }),
      );
    return {
      baseline: () => ({ ms: LIMIT_MS }),
      subject() {
        touch('down');
        touch('up');
        if (canvas.selected.length === 0) throw new Error('The tap has selected nothing.');
      },
      end: () => canvas.destroy(),
    };
  },
};
