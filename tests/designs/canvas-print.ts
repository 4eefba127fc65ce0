import type { Page } from 'playwright';
import { canvasPrintOptions, type PrintImageSettings, TRIM_MAX_SPACE } from '@/exts/printer-core/print-image';
import { decodePng, encodePng } from '@/sim/phone/kit/png';
import { drawAndSave, pictureOf } from './draw-design';
import { paintPhoto } from './photo';
import { shift } from './plane';
import { randomPrintDesign } from './print-design';
import { printDifferences } from './print-differences';
import { boxOfJob, boxOfShape, type Drawing, diceOf, type Shape } from './random-shapes';

/** The side of the pictures in pixels, which the canvas expects for the drawn photos. */
const SIDE = 100;

async function pngOf(shape: Shape): Promise<string> {
  const area = { x: 0, y: 0, width: SIDE, height: SIDE };
  const { pixels: data, ...size } = paintPhoto({ ...shape, ...area, move: shift(0, 0) }, area, 1);
  return (await encodePng({ ...size, channels: 4, data })).toString('base64');
}

/** The saved project, with what the page needs to show it. */
async function projectFor(drawing: Drawing): Promise<string> {
  let text = JSON.stringify(drawAndSave(drawing))
    .replaceAll('"fontFamily":"Noto"', '"fontFamily":"Noto Sans"')
    // The drawing has areas only.
    .replaceAll(
      '"stroke":{"paintType":"color","visible":true',
      '"stroke":{"paintType":"color","visible":false',
    );
  for (const shape of drawing.shapes) {
    if (shape.photo)
      text = text.replaceAll(pictureOf(shape.id), `data:image/png;base64,${await pngOf(shape)}`);
  }
  return text;
}

/** Random settings that a user may choose for a film. */
function randomFilm(seed: number): PrintImageSettings {
  const roll = diceOf(seed);
  const side = () => roll(3) * 5;
  return {
    ...{
      frameMarginLeft: side(),
      frameMarginRight: side(),
      frameMarginTop: side(),
      frameMarginBottom: side(),
    },
    jumpWhite: roll(2) === 0,
    stripPosition: ['none', 'left', 'right', 'left-right'][roll(4)]!,
    whiteInkLayer: ['fill', 'full', 'none', 'w1'][roll(4)]!,
  };
}

/** How much of a blank stretch is left, in mm. It is measured in rows of a third of a mm. */
const BLANK = TRIM_MAX_SPACE + 0.5;

/** Where the rows of a drawing lie once its blank stretches are shortened. */
function shortenedRows(shapes: readonly Shape[]): (y: number) => number {
  const spans = shapes
    .filter(({ leftOut }) => !leftOut)
    .map(boxOfShape)
    .sort((one, other) => one.top - other.top);
  let end = spans[0]!.bottom;
  const gaps: { end: number; excess: number }[] = [];
  for (const { top, bottom } of spans) {
    if (top - end > BLANK) gaps.push({ end: top, excess: top - end - BLANK });
    end = Math.max(end, bottom);
  }
  return (y) => gaps.reduce((row, gap) => (y > gap.end - 1 ? row - gap.excess : row), y);
}

/** Where the picture that a page makes for a film printer doesn't look like the drawing, for a person to read. */
export async function canvasPrintDifferences(page: Page, seed: number): Promise<string[]> {
  const design = randomPrintDesign(seed);
  // A page prints everything that is visible.
  const hidden = design.steps.flatMap(({ kind, ids }) => (kind === 'hide' ? ids : []));
  for (const shape of design.shapes) {
    if (shape.leftOut !== 'part of another') shape.leftOut = hidden.includes(shape.id) ? 'hidden' : undefined;
  }
  const { inkMode: _everyInk, imagePrinting, ...frame } = design.settings;
  const film = randomFilm(seed);
  const settings = { ...frame, ...film, whiteInkLayer: film.whiteInkLayer! };
  const isMirrored = imagePrinting === true;
  const { print, preview } = canvasPrintOptions({ ...settings, imagePrinting: isMirrored }, []);
  // Half of the designs are compared as in the user's preview, with strips that are transparent to hide nothing.
  const options =
    seed % 2 ? print : { ...preview, colorBar: { ...preview.colorBar, barColors: ['transparent'] } };
  const { place, content, colours, whiteInk } = await page.evaluate(
    async ({ project, options }) => {
      const { canvas } = KCMG;
      // Removes everything, also locked displays.
      canvas.removeElements(canvas.getViewportDisplayObjects());
      canvas.updateDisplayConfig({ viewType: 'print' });
      canvas.importCanvasProjectJSON(JSON.parse(project));
      for (const display of canvas.getViewportDisplayObjects()) display.parseJSON({ viewType: 'print' });
      // After this call, all pictures are loaded.
      await canvas.getCanvasData();
      const query = canvas.exportCanvasJSON().map(({ id }) => id);
      const made = await canvas.exportPrintImg({ ...options, query });
      const { x, y, width, height, minContentRect: content, canvas: picture, binaryCanvas } = made;
      const place = { x, y, width, height };
      return { place, content, colours: picture.toDataURL(), whiteInk: binaryCanvas!.toDataURL() };
    },
    { project: await projectFor(design), options },
  );
  // Its box may reach further than the drawing on one side, and is mirrored with it. The sides of a preview are not.
  const { left, right } = boxOfJob(design.shapes);
  if (isMirrored) place.x += left + right - 2 * content.x - content.width;
  const read = async (url: string) => ({
    place,
    pixels: await decodePng(Buffer.from(url.split(',')[1]!, 'base64')),
  });
  return printDifferences(
    { ...design, settings },
    {
      ...{ pictures: [await read(colours)], white: await read(whiteInk), isMirrored },
      ...(film.jumpWhite && { rowOf: shortenedRows(design.shapes) }),
    },
  );
}
