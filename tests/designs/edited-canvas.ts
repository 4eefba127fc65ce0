import { type Container, Mesh } from 'pixi.js';
import { matrixIn } from '@/canvas/displays/transforms';
import { applyMatrix } from '@/canvas/geometry/matrix';
import { loadPathGeometryKit } from '@/canvas/kit/path-kit';
import { CanvasDriver } from '@/canvas/testing/driver';
import { createTestFonts } from '@/canvas/testing/fonts';
import { createSteps, LAYERS, layered, START } from '@/canvas/testing/random-steps';
import { jobExportOptions } from '@/ext-framework/core/base/canvas-export';
import { Bounds } from '@/gcode/job/bounds';
import type { CanvasElement } from '@/gcode/job/types';
import type { Point, Stroke } from './plane';
import { diceOf } from './random-shapes';

/** What the screen shows of a design, without its photos. */
export interface Seen {
  lines: Stroke[];
  areas: Triangle[];
}
export type Triangle = readonly [Point, Point, Point];

const STEPS = 30;
/** This step would use a font that doesn't exist here. */
const LEFT_OUT = ['write a text'];

/** What a canvas needs before somebody can draw and write on it. */
export async function loadEditor(): Promise<void> {
  await loadPathGeometryKit();
  const fonts = createTestFonts();
  fonts.install();
  fonts.letGo();
  await fonts.load('HELO ');
}

/** A canvas with a few shapes. */
export function startEditing(): CanvasDriver {
  const driver = new CanvasDriver();
  driver.canvas.updateDisplayConfig(layered(LAYERS[0]!));
  driver.load(START);
  return driver;
}

/** Ends whatever the user was doing, and returns to selecting. */
export function finishEditing(driver: CanvasDriver): void {
  driver.canvas.finishBatchCreate(true);
  driver.canvas.finishCurMode();
  driver.tool('SELECT').frame();
}

/** Edits a canvas like a user who does anything that is possible. Answers the canvas and the steps. */
export function editAtRandom(seed: number): { driver: CanvasDriver; done: string[] } {
  const driver = startEditing();
  const roll = diceOf(seed);
  const steps = Object.entries(createSteps(driver, roll)).filter(([name]) => !LEFT_OUT.includes(name));
  const done = Array.from({ length: STEPS }, () => {
    const [name, run] = steps[roll(steps.length)]!;
    run();
    driver.frame();
    return name;
  });
  finishEditing(driver);
  return { driver, done };
}

/** The triangles and lines that the graphics card gets, in mm of the canvas. */
export function whatIsSeen({ canvas }: CanvasDriver): Seen {
  const { viewport } = canvas;
  const seen: Seen = { lines: [], areas: [] };
  const look = (node: Container & { type?: string }) => {
    if (!node.visible || node.type === 'BITMAP') return;
    if (node instanceof Mesh && node.renderable) {
      const { positions, indices, topology } = node.geometry;
      const matrix = matrixIn(node, viewport);
      const corners = Array.from(indices as Uint32Array, (index): Point => {
        const { x, y } = applyMatrix(matrix, { x: positions[2 * index]!, y: positions[2 * index + 1]! });
        return [x, y];
      });
      while (corners.length > 0) {
        if (topology === 'line-list') seen.lines.push({ from: corners.pop()!, to: corners.pop()! });
        else seen.areas.push([corners.pop()!, corners.pop()!, corners.pop()!]);
      }
    }
    for (const child of node.children) look(child);
  };
  look(viewport.displayLayer);
  return seen;
}

/** Reads the canvas as a page does for a laser. Without a browser, photos have no pixels. */
export async function readForJob(
  { canvas }: CanvasDriver,
  options: { excludeOutSide?: boolean } = {},
): Promise<CanvasElement[]> {
  const withoutPixels = { imageData: false, trimImage: false };
  const displays = await canvas.getCanvasData({ ...jobExportOptions, ...withoutPixels, ...options });
  return displays.filter(({ type }) => type !== 'BITMAP') as unknown as CanvasElement[];
}

/** Moves everything onto the bed, also hidden and locked displays. Answers whether there is anything to burn. */
export async function bringOntoBed(driver: CanvasDriver, bed: number): Promise<boolean> {
  const { canvas } = driver;
  const { left, top, width, height } = Bounds.around(
    await readForJob(driver, { excludeOutSide: false }),
  ).rect;
  const size = Math.max(width, height);
  if (!(size > 1)) return false;
  const scale = Math.min(1, (0.9 * bed) / size);
  const matrix = { a: scale, b: 0, c: 0, d: scale, tx: 5 - left * scale, ty: 5 - top * scale };
  const displays = canvas.getViewportDisplayObjects();
  canvas.updateDisplaysMatrix(
    displays,
    displays.map(({ id: displayId }) => ({ ...matrix, displayId })),
  );
  driver.frame();
  return true;
}
