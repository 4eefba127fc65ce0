/*
 * Measures how much an imported SVG drawing differs from the browser's own rendering of it. The
 * reference comes from an image that loads the serialized drawing, the other picture from a PixiJS
 * renderer or from a whole canvas. Both are put on white canvases of equal size, where
 * differenceOf counts the pixels that differ. compareLook checks a single rendering of the import,
 * while compareDesign also saves and reloads the design and takes the picture for print. The
 * renderer and the canvases are created at first use and kept.
 */
import { autoDetectRenderer, Container, type Renderer } from 'pixi.js';
import { removeInvalidDisplays, reparentDisplay } from '../../../displays/display-tree';
import { canvasReady, KCanvas } from '../../../index';
import { loadSvg } from '../load-svg';
import { parseSvg } from '../outside-uses';
import { leavesOf } from '../svg-scene';

const SIDE = 256;
/** Colours further apart than this, of 255, are different; edges may be smoothed otherwise. */
const TOLERANCE = 64;

/**
 * Holds the promise and not its result, so that overlapping calls share one renderer.
 */
let renderer: Promise<Renderer> | undefined;

export interface Look {
  /** The part of the pixels, 0 to 1, in which the import differs from the browser's own picture. */
  difference: number;
  ours: HTMLCanvasElement;
  theirs: HTMLCanvasElement;
  /** The part of the pixels that aren't white in the browser's picture. */
  shown: number;
}

/** Imports a drawing and compares the print view with what the browser shows of the file. */
export async function compareLook(text: string): Promise<Look> {
  await canvasReady;
  const source = parseSvg(text);
  // parseFloat drops the unit, so 20mm counts as 20. A size that is missing or 0 becomes 100.
  const side = (name: string) => Number.parseFloat(source.getAttribute(name) ?? '') || 100;
  const view = source
    .getAttribute('viewBox')
    ?.trim()
    .split(/[\s,]+/)
    .map(Number);
  const [x, y, width, height] = view ?? [0, 0, side('width'), side('height')];
  const { scale, size } = sizeOf(width!, height!);
  // Made before the import, because loadSvg gets the same element and could change it.
  const theirs = await browserPicture(source, [x!, y!, width!, height!], size);
  const { result } = await loadSvg({ source });
  if (!result) throw new Error('The drawing could not be read');
  // As on a canvas: side by side, without the groups of the drawing.
  result.position.set(-x!, -y!);
  const design = new Container();
  // leavesOf returns a new list, so the displays can be moved to another parent during the loop.
  for (const display of removeInvalidDisplays(leavesOf(result)).validDisplays) {
    reparentDisplay(display, design, { insertNear: false, clearEmpty: false });
    display.parseJSON({ viewType: 'print' });
  }
  // The valid displays have been moved out by now. Done earlier, this would destroy them together
  // with their groups.
  result.destroy({ children: true });
  const ours = await ownPicture(design, scale, size);
  design.destroy({ children: true });
  // Compared with blank paper, so pale colours count as white: a grey of 200 is 55 away and isn't
  // counted, one of 190 is 65 away and is.
  const shown = differenceOf(paper(size).canvas, theirs);
  return { difference: differenceOf(ours, theirs), ours, theirs, shown };
}

type Way = 'shown' | 'saved' | 'printed';

/**
 * The first canvas takes the import, the second loads what the first one saved. Both are emptied
 * and reused, so calls of compareDesign must not overlap.
 */
let canvases: Promise<[KCanvas, KCanvas]> | undefined;

async function openCanvas(): Promise<KCanvas> {
  const canvas = new KCanvas({
    appConfig: { view: document.createElement('canvas'), width: SIDE, height: SIDE, resolution: 1 },
    viewportConfig: { worldWidth: 300, worldHeight: 300 },
  });
  await canvas.ready;
  canvas.updateDisplayConfig({ viewType: 'print' });
  return canvas;
}

const settled = (canvas: KCanvas) =>
  Promise.all(canvas.getViewportDisplayObjects().map((display) => display.asyncRenderComputeTask()));

/** In which part of its pixels a drawing differs from the browser's own: on a canvas, saved and loaded again, and in print. */
export async function compareDesign(text: string): Promise<Record<Way, number>> {
  await canvasReady;
  canvases ??= Promise.all([openCanvas(), openCanvas()]);
  const [canvas, loaded] = await canvases;
  const source = parseSvg(text);
  const original = source.cloneNode(true) as Element;
  // The view box then fills the reference exactly. Otherwise margins would appear where the sides
  // of a shot have a slightly different ratio.
  original.setAttribute('preserveAspectRatio', 'none');
  const { result } = await loadSvg({ source });
  if (!result) throw new Error('The drawing could not be read');
  // Keeps the drawing's own coordinates, so that the position of a shot can serve as a view box
  // below.
  result.position.set(0, 0);
  for (const { removeElements } of [canvas, loaded]) removeElements('all');
  const { displayLayer } = canvas.viewport;
  displayLayer.addChild(result);
  const { validDisplays } = removeInvalidDisplays(leavesOf(result));
  for (const display of validDisplays) {
    reparentDisplay(display, displayLayer, { insertNear: false, clearEmpty: false });
  }
  result.destroy({ children: true });
  canvas.addToDisplayLayer(validDisplays, { autoSelected: false });
  await settled(canvas);
  loaded.importCanvasProjectJSON(canvas.exportCanvasProjectJSON());
  await settled(loaded);

  const frame = viewOf(original);
  // A way that yields no shot keeps 1, which means completely different.
  const differences = { shown: 1, saved: 1, printed: 1 };
  for (const [way, from, mode] of [
    ['shown', canvas, 'pixi'],
    ['saved', loaded, 'pixi'],
    ['printed', canvas, 'svg-canvas'],
  ] as const) {
    const { scale } = sizeOf(frame[2]!, frame[3]!);
    const shot = await from.getSpecifiedDisplaysShotById({
      ...{ query: 'all', mode, scaleNum: scale, padding: 0, withStroke: true },
    });
    if (!shot) continue;
    const { canvas: picture, x, y, scaleNum } = shot;
    // The part of the drawing that the shot covers: 512 pixels at a scaleNum of 2 are 256 units.
    // The reference is made for just this part.
    const view = [x, y, picture.width / scaleNum, picture.height / scaleNum];
    const theirs = await browserPicture(original, view, picture);
    // The browser clips a drawing to its frame.
    const corner = { x: (frame[0]! - x) * scaleNum, y: (frame[1]! - y) * scaleNum };
    // Blanks both pictures outside of the frame, with the same rectangle. If the frame starts at
    // 0, the shot at -5 and scaleNum is 2, the rectangle starts at pixel 10.
    const cut = (image: HTMLCanvasElement) => {
      const { canvas: inFrame, context } = paper(image);
      context.rect(corner.x, corner.y, frame[2]! * scaleNum, frame[3]! * scaleNum);
      context.clip();
      context.drawImage(image, 0, 0);
      return inFrame;
    };
    differences[way] = differenceOf(cut(picture), cut(theirs));
  }
  return differences;
}

/** What the browser shows of the document. */
export function pictureOfSvg(text: string): Promise<HTMLCanvasElement> {
  const source = parseSvg(text);
  const view = viewOf(source);
  return browserPicture(source, view, sizeOf(view[2]!, view[3]!).size);
}

function viewOf(source: Element): number[] {
  const side = (name: string) => Number.parseFloat(source.getAttribute(name) ?? '') || 100;
  const view = source
    .getAttribute('viewBox')
    ?.trim()
    .split(/[\s,]+/);
  return view?.map(Number) ?? [0, 0, side('width'), side('height')];
}

/**
 * The longer side becomes SIDE: 300 by 100 gives a scale of about 0.853 and 256 by 85 pixels.
 */
function sizeOf(width: number, height: number) {
  const scale = SIDE / Math.max(width, height);
  return { scale, size: { width: Math.round(width * scale), height: Math.round(height * scale) } };
}

/**
 * White and opaque, as differenceOf ignores alpha and transparent areas have to equal white ones.
 * The size is set before painting, since setting it clears a canvas.
 */
function paper({ width, height }: { width: number; height: number }) {
  const canvas = document.createElement('canvas');
  Object.assign(canvas, { width, height });
  const context = canvas.getContext('2d', { willReadFrequently: true })!;
  context.fillStyle = 'white';
  context.fillRect(0, 0, width, height);
  return { canvas, context };
}

async function browserPicture(source: Element, view: number[], size: { width: number; height: number }) {
  // A copy, because compareDesign passes the same element again for other views.
  const sized = source.cloneNode(true) as Element;
  for (const [name, value] of Object.entries({ ...size, viewBox: view.join(' ') })) {
    sized.setAttribute(name, String(value));
  }
  const image = new Image(size.width, size.height);
  image.src = URL.createObjectURL(
    new Blob([new XMLSerializer().serializeToString(sized)], { type: 'image/svg+xml' }),
  );
  await image.decode();
  const { canvas, context } = paper(size);
  context.drawImage(image, 0, 0, size.width, size.height);
  URL.revokeObjectURL(image.src);
  return canvas;
}

async function ownPicture(drawing: Container, scale: number, size: { width: number; height: number }) {
  // Without preserveDrawingBuffer, WebGL may clear the picture before it is copied. The
  // transparent background lets the white paper show through.
  renderer ??= autoDetectRenderer({
    preference: 'webgl',
    antialias: true,
    backgroundAlpha: 0,
    preserveDrawingBuffer: true,
  });
  const painter = await renderer;
  painter.resize(size.width, size.height);
  const stage = new Container({ children: [new Container({ children: [drawing], scale })] });
  painter.render(stage);
  // Copied, because the shared renderer paints over its own canvas at the next call.
  const { canvas, context } = paper(size);
  context.drawImage(painter.canvas as HTMLCanvasElement, 0, 0);
  return canvas;
}

/**
 * The canvases must have the same size, as values are compared by their index. One channel beyond
 * the tolerance is enough: 64 apart still counts as equal, 65 doesn't.
 */
export function differenceOf(one: HTMLCanvasElement, other: HTMLCanvasElement): number {
  const pixels = (canvas: HTMLCanvasElement) =>
    canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height).data;
  const ours = pixels(one);
  const theirs = pixels(other);
  let different = 0;
  for (let at = 0; at < ours.length; at += 4) {
    const isOther = [0, 1, 2].some(
      (channel) => Math.abs(ours[at + channel]! - theirs[at + channel]!) > TOLERANCE,
    );
    if (isOther) different++;
  }
  // Each pixel has four values: with 100 pixels, so 400 values, 5 different pixels give 20 / 400 =
  // 0.05.
  return (4 * different) / ours.length;
}
