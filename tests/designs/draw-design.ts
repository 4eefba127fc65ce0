import { CanvasDriver } from '@/canvas/testing/driver';
import { createTestFonts } from '@/canvas/testing/fonts';
import type { DisplayPatch } from '@/canvas/vocab/display-json';
import type { CanvasElement } from '@/gcode/job/types';
import { paintPhoto } from './photo';
import type { Point } from './plane';
import type { Drawing, Shape } from './random-shapes';

/** The phone's picture of a photo, as it is turned. */
const PIXELS_PER_MM = 10;

/** Loaded once: what a text needs to be drawn at once. */
export async function loadFonts(): Promise<void> {
  const fonts = createTestFonts();
  fonts.install();
  await fonts.load('Zoe HELLO AVATAR g8& B');
}

/** A shape as the canvas takes it, still where it is drawn at first. */
export function recordOf({
  id,
  kind,
  at: [x, y],
  width,
  height,
  lines,
  text,
  isFill,
  fillRule,
  colour,
  layer,
}: Shape): DisplayPatch {
  const fill = { paintType: 'color' as const, visible: isFill, color: colour, alpha: 1 };
  const common = { id, type: kind, x, y, isFill, lockRatio: false, fill, layerTag: layer, layerColor: layer };
  switch (kind) {
    case 'PATH':
      return { ...common, fillRule, dPath: lines.map((line) => `M${line.map(String).join('L')}Z`).join('') };
    case 'TEXT':
      return { ...common, text, style: { fontFamily: 'Noto', fontSubfamily: 'Regular', fontSize: 72 } };
    case 'BITMAP': {
      const size = { originWidth: 100, originHeight: 100, scale: { x: width / 100, y: height / 100 } };
      return { ...common, ...size, base64: 'data:image/png;base64,AAAA' };
    }
    default:
      return { ...common, width, height };
  }
}

/** As the fields for width and height do. */
function stretchSelected({ transformer }: CanvasDriver['canvas'], [x, y]: Point): void {
  const { minX, minY, maxX, maxY } = transformer.worldGroupBounds;
  transformer.updateGroupSize(x * (maxX - minX), y * (maxY - minY), false);
}

/** Draws the design as a user does, and answers what jobs are made from, from the bottom up. */
export async function drawDesign(
  { shapes, steps }: Drawing,
  savePixels: (id: string, pixels: Uint8Array) => Promise<string>,
): Promise<CanvasElement[]> {
  const driver = new CanvasDriver();
  const { canvas } = driver;
  driver.load(shapes.map(recordOf)).frame();
  for (const step of steps) {
    canvas.selectSpecDisplays(step.ids);
    if (step.kind === 'turn') canvas.transformer.rotateSelected(step.degrees);
    else if (step.kind === 'mirror') canvas.flipSelected({ flipX: step.isX, flipY: step.isY });
    else if (step.kind === 'stretch') stretchSelected(canvas, step.factors);
    else canvas.createGroup();
    driver.frame();
  }
  const displays = (await canvas.getCanvasData({
    ...{ vectorAsNoFill: true, excludeHidden: true, excludeOutSide: false, pathOptions: { keepCurve: true } },
    // Without a browser there are no pixels.
    ...{ imageData: false, trimImage: false },
  })) as unknown as CanvasElement[];
  driver.destroy();
  for (const display of displays) {
    const shape = shapes.find(({ id }) => id === display.id)!;
    if (!shape.photo) continue;
    const { pixels, width, height } = paintPhoto(shape, display, PIXELS_PER_MM);
    Object.assign(display, { oWidth: width, oHeight: height, extraPath: await savePixels(shape.id, pixels) });
  }
  return displays;
}
