/*
 * Checks that a print shows the same as the screen after a design was changed at random. A seeded
 * dice picks 30 steps, and the canvas settles after each of them. Screen and print are then
 * painted in world millimetres on white bitmaps of one size and shrunk to coarse places, so that
 * they can be compared number by number. The names of the steps are kept to explain a failure.
 */
import { expect, test } from 'vitest';
import { canvasReady } from '../../index';
import { createDice } from '../../testing/dice';
import { CanvasDriver } from '../../testing/driver';
import { createPageSteps } from '../../testing/random-page-steps';
import { createSteps, LAYERS, layered, START } from '../../testing/random-steps';

const STEPS = 30;
/** In mm. */
const WORLD = { width: 388, height: 300 };
const PIXELS_PER_MM = 4;
/** In pixels: lines are smoothed in different ways, but each place is as dark on average. */
const PLACE = 6;
const TOLERANCE = 55;
/** The number of places along thin lines that may differ, as a line may fall into the next pixel. */
const FEW = 20;

const COLOURS = [0xff0000, 0x00aa00, 0x0000ff, 0xaa00aa, 0x00aaaa];
/**
 * The index decides both: record 6 is visible and gets colour 1, as 6 % 5 = 1. Bitmaps keep their
 * own look but still count.
 */
const painted = START.map((record, at) => {
  const fill = { paintType: 'color' as const, visible: at % 2 === 0, alpha: 1, color: COLOURS[at % 5]! };
  return record.type === 'BITMAP' ? record : { ...record, fill };
});

/** A canvas on which a random user has done anything that users can do. */
async function editAtRandom(view: HTMLCanvasElement, seed: number) {
  const { width, height } = WORLD;
  const driver = new CanvasDriver({
    appConfig: { view, ...WORLD, resolution: PIXELS_PER_MM },
    viewportConfig: { worldWidth: width, worldHeight: height, fitOffsetRatio: 0 },
  });
  const { canvas } = driver;
  await canvas.ready;
  canvas.start();
  canvas.updateDisplayConfig({ ...layered(LAYERS[0]!), viewType: 'print' });
  driver.load(painted);
  const roll = createDice(seed);
  const steps = Object.entries({ ...createSteps(driver, roll), ...createPageSteps(driver, roll) });
  const done: string[] = [];
  // A frame comes first, then the displays' tasks are awaited one by one, so that the next step
  // does not start amid them.
  const settle = async () => {
    driver.frame();
    for (const display of canvas.getViewportDisplayObjects()) await display.asyncRenderComputeTask();
  };
  while (done.length < STEPS) {
    const [name, run] = steps[roll(steps.length)]!;
    done.push(name);
    await run();
    await settle();
  }
  // What a step left half done has to end here, since a selection or the grid would show in the
  // view but not in the print.
  canvas.finishBatchCreate(true);
  canvas.finishCurMode();
  driver.tool('SELECT');
  canvas.clearSelected();
  canvas.gridVisible = false;
  canvas.viewport.align();
  await settle();
  return { driver, done };
}

/** The average colours of all places, on white. */
function placesOf(draw: (context: OffscreenCanvasRenderingContext2D) => void): Uint8ClampedArray {
  const [columns, rows] = [WORLD.width, WORLD.height].map((side) => side * PIXELS_PER_MM) as [number, number];
  const context = new OffscreenCanvas(columns, rows).getContext('2d')!;
  context.fillStyle = 'white';
  context.fillRect(0, 0, columns, rows);
  draw(context);
  const small = new OffscreenCanvas(columns / PLACE, rows / PLACE).getContext('2d')!;
  small.imageSmoothingQuality = 'high';
  small.drawImage(context.canvas, 0, 0, small.canvas.width, small.canvas.height);
  return small.getImageData(0, 0, small.canvas.width, small.canvas.height).data;
}

test.each([2, 3])(
  'what is left after the edits of user %i is printed as the screen shows it',
  async (seed) => {
    await canvasReady;
    const view = document.createElement('canvas');
    document.body.replaceChildren(view);
    const { driver, done } = await editAtRandom(view, seed);
    const { canvas } = driver;
    const print = await canvas.exportPrintImg({ objShot: { mode: 'svg-canvas', scaleNum: PIXELS_PER_MM } });
    // Nothing is awaited between this and the copying of the view, as a WebGL canvas may lose its
    // pixels once the browser has shown them.
    canvas.render();
    const { x: left, y: top } = canvas.viewport.toScreen({ x: 0, y: 0 });
    const { x: right } = canvas.viewport.toScreen({ x: WORLD.width, y: 0 });
    // If the world spans 194 units on the screen, the scale is 2, and 194 * 4 * 2 gives the 1552
    // pixels of its width.
    const scale = WORLD.width / (right - left);
    const shown = placesOf((context) => {
      context.scale(scale, scale);
      context.drawImage(view, -left * PIXELS_PER_MM, -top * PIXELS_PER_MM);
    });
    const made = placesOf((context) => {
      const [x, y, width, height] = [print.x, print.y, print.width, print.height].map(
        (mm) => mm * PIXELS_PER_MM,
      );
      context.drawImage(print.canvas, x!, y!, width!, height!);
    });
    driver.destroy();
    // Levels are compared channel by channel, so a place that is black instead of white adds
    // three.
    const wrong = shown.reduce((sum, level, at) => sum + Number(Math.abs(level - made[at]!) > TOLERANCE), 0);
    expect(wrong, done.join(', ')).toBeLessThan(FEW);
  },
);
