/*
 * Turns the unzipped archive of a print job into one SVG data URL that shows the whole print. The
 * parameters parsed from the archive go back in together with the same archive; for each part of
 * the job the names of its layer images are looked up, and the images are embedded as base64 at
 * the part's place. Nothing is kept between calls.
 */
import { strFromU8, type Unzipped } from 'fflate';

interface Place {
  x: number;
  y: number;
  width: number;
  height: number;
}

interface PrintedElement {
  printPos?: Place;
  reliefPara?: { output_name?: string; imgName?: string };
}

/** The part of a job that the printer reads. */
export interface PrintOrder {
  public?: { continuePassNumber?: number; onlyWorkDes?: boolean; zValue?: number };
  uv?: { elements?: PrintedElement[] };
  dtf?: { imgName?: string; canvasWidth?: number; canvasHeight?: number; elements?: PrintedElement[] };
}

/**
 * Undefined if the archive has no prn_param.json, while broken JSON throws. The result is not
 * checked against PrintOrder.
 */
export function readPrintOrder(archive: Unzipped): PrintOrder | undefined {
  const { 'prn_param.json': parameters } = archive;
  return parameters && JSON.parse(strFromU8(parameters));
}

const numberIn = (name: string) => Number(/(\d+)\.png$/.exec(name)?.[1] ?? 0);

/** The pictures of an element's layers, from the bottom. An element that has not been sliced is printed as it is. */
function layersOf(archive: Unzipped, { output_name = '', imgName = '' }: PrintedElement['reliefPara'] = {}) {
  const layers = Object.keys(archive).filter(
    (name) => name.startsWith(`${output_name}/`) && name.endsWith('.png'),
  );
  // Sorted by number, as text would put 10.png before 9.png. A name without digits before .png
  // counts as 0 and comes first.
  if (output_name && layers.length) return layers.sort((a, b) => numberIn(a) - numberIn(b));
  return archive[imgName] ? [imgName] : [];
}

/** Draws all pictures of a job at their places, one layer on the other. Undefined for a job without any. */
export function drawPrint(archive: Unzipped, { uv, dtf }: PrintOrder): string | undefined {
  const whole = { x: 0, y: 0, width: dtf?.canvasWidth ?? 0, height: dtf?.canvasHeight ?? 0 };
  // A dtf order with an image of its own is one part that fills the canvas, and its elements are
  // ignored.
  const parts = dtf?.imgName
    ? [{ place: whole, names: layersOf(archive, dtf) }]
    : ((uv ?? dtf)?.elements ?? []).map(({ printPos, reliefPara }) => ({
        place: printPos ?? whole,
        names: layersOf(archive, reliefPara),
      }));
  const images = parts.flatMap(({ place: { x, y, width, height }, names }) =>
    names.map((name) => {
      const picture = Buffer.from(archive[name]!).toString('base64');
      const size = `x="${x}" y="${y}" width="${width}" height="${height}"`;
      return `<image ${size} preserveAspectRatio="none" href="data:image/png;base64,${picture}"/>`;
    }),
  );
  if (!images.length) return undefined;
  const places = parts.map(({ place }) => place);
  // Places of 10 to 30 and 50 to 80 give left 10 and width 70, drawn 280 wide. Parts without
  // pictures count too.
  const left = Math.min(...places.map(({ x }) => x));
  const top = Math.min(...places.map(({ y }) => y));
  const right = Math.max(...places.map(({ x, width }) => x + width));
  const bottom = Math.max(...places.map(({ y, height }) => y + height));
  const [width, height] = [right - left, bottom - top];
  const svg =
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width * 4}" height="${height * 4}" ` +
    `viewBox="${left} ${top} ${width} ${height}">${images.join('')}</svg>`;
  return `data:image/svg+xml;base64,${Buffer.from(svg).toString('base64')}`;
}
