/*
 * Times the first tap on a canvas of 10,000 shapes against a fixed stretch of plain script. Before
 * each run of the subject, `renew` replaces the canvas, so that loading the shapes and the half
 * second of waiting stay outside the measured time. The tap is a touch that goes down and up in
 * the middle of the world, sent straight to the canvas's pointer handling.
 */
import { canvasReady, KCanvas } from '@/canvas';
import type { Bench } from './measure';
import { plainScript } from './plain-script';
import { shapeRecords, skipDrawing, smoothShapes } from './shape-scenes';

const SHAPES = 10_000;
const LIMIT_MS = 4;
const SIDE = 300;
const HAND = { pointerId: 1, pointerType: 'touch', button: 0, source: { nativeEvent: {} } };
const KEYS = { shiftKey: false, ctrlKey: false, altKey: false, metaKey: false };

/** Nobody taps sooner after a design has appeared. */
const GLANCE_MS = 500;

/**
 * Neither 37 nor 101 shares a factor with 300, so the shapes spread over the whole square: index 3
 * lands at (111, 3). Positions repeat after 300 shapes, which stacks about 33 on each.
 */
const RECORDS = shapeRecords(smoothShapes(SHAPES)).map((record, index) => ({
  ...record,
  x: (index * 37) % SIDE,
  y: (index * 101) % SIDE,
}));

async function openCanvas(): Promise<KCanvas> {
  const canvas = new KCanvas({
    appConfig: { width: 400, height: 400, resolution: 1 },
    viewportConfig: { worldWidth: SIDE, worldHeight: SIDE },
  });
  await canvas.ready;
  skipDrawing(canvas.renderer!);
  canvas.addDisplayToContainerByJSON(RECORDS);
  canvas.start();
  await new Promise((resolve) => setTimeout(resolve, GLANCE_MS));
  return canvas;
}

function tap(canvas: KCanvas): void {
  const touch = (phase: 'down' | 'up') =>
    canvas.pointers.handle(
      { phase, ...HAND, ...KEYS } as never,
      canvas.viewport.toScreen({ x: SIDE / 2, y: SIDE / 2 }),
    );
  touch('down');
  touch('up');
  // Without this check, a tap that hits nothing would pass as a fast one.
  if (canvas.selected.length === 0) throw new Error('The tap has selected nothing.');
}

export const bench: Bench = {
  title: `the first tap among ${SHAPES.toLocaleString('en')} shapes, against ${LIMIT_MS} ms of plain script`,
  limit: 1,
  rounds: 5,
  async prepare() {
    await canvasReady;
    let canvas: KCanvas | undefined;
    return {
      baseline: plainScript(LIMIT_MS),
      // Each canvas has only one first tap.
      async renew() {
        canvas?.destroy();
        canvas = await openCanvas();
      },
      subject: () => tap(canvas!),
      end: () => canvas!.destroy(),
    };
  },
};
