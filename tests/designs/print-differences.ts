import { readFile } from 'node:fs/promises';
import type { PhoneFiles } from '@/sim/phone/files';
import { decodePng, type Pixels } from '@/sim/phone/kit/png';
import { levelAt } from './photo';
import type { Point } from './plane';
import { GARMENT_MARGIN, type PrintDesign } from './print-design';
import { hasEdgeAt, isInside, probesOf } from './probes';
import { boxOfJob, type Shape } from './random-shapes';

interface Place {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** What a film is made from, as the printer is told. */
interface Film {
  imagePrinting: boolean;
  imgName: string;
  whiteLayerImgName: string;
  canvasWidth: number;
  canvasHeight: number;
  /** The UV printer's one has a picture for each ink, which counts in place of those above. */
  elements?: { printPos: Place; reliefPara: { output_name: string; layerDes: string } }[];
  x?: number;
  y?: number;
}

interface PrintParameters extends Film {
  uv?: { elements: { printPos: Place; reliefPara: { imgName: string } }[] };
  dtf?: Film;
}

interface Picture {
  place: Place;
  pixels: Pixels;
}

/** What the printer makes of a design, from the bottom up. */
export interface Print {
  pictures: Picture[];
  /** Below a film's colours. */
  white?: Picture;
  /** Whether the printer takes the film for a mirrored one. */
  isMirrored?: boolean;
}

/** Reads what the app has left in the printer's preview folder. */
export async function readPrint(files: PhoneFiles, folder: string): Promise<Print> {
  const read = (name: string) => readFile(files.onDisk(`${folder}/${name}`));
  const load = async (name: string, place: Place): Promise<Picture> => ({
    place,
    pixels: await decodePng(await read(name)),
  });
  const parameters: PrintParameters = JSON.parse(String(await read('prn_param.json')));
  if (parameters.uv) {
    const { elements } = parameters.uv;
    return {
      pictures: await Promise.all(
        elements.map(({ printPos, reliefPara }) => load(reliefPara.imgName, printPos)),
      ),
    };
  }
  const film = parameters.dtf ?? parameters;
  const { imagePrinting: isMirrored, elements: [layered] = [] } = film;
  if (layered) {
    const { output_name: home, layerDes } = layered.reliefPara;
    const layers: { inkMode: string; imgName: string }[] = JSON.parse(String(await read(layerDes)));
    const pictureIn = (ink: string) => {
      const layer = layers.find(({ inkMode }) => inkMode === ink);
      return layer && load(`${home}/${layer.imgName}`, layered.printPos);
    };
    return { pictures: [(await pictureIn('C'))!], white: await pictureIn('W'), isMirrored };
  }
  const { x = 0, y = 0, canvasWidth: width, canvasHeight: height } = film;
  const place = { x, y, width, height };
  return {
    pictures: [await load(film.imgName, place)],
    white: await load(film.whiteLayerImgName, place),
    isMirrored,
  };
}

/** The colour that a picture has at a place, if any. */
function pixelAt({ place, pixels }: Picture, [x, y]: Point): number[] | undefined {
  const column = Math.floor(((x - place.x) / place.width) * pixels.width);
  const row = Math.floor(((y - place.y) / place.height) * pixels.height);
  if (column < 0 || row < 0 || column >= pixels.width || row >= pixels.height) return undefined;
  const start = (row * pixels.width + column) * pixels.channels;
  return [...pixels.data.subarray(start, start + pixels.channels)];
}

const isSeen = (pixel: number[] | undefined) => pixel !== undefined && (pixel.length < 4 || pixel[3]! > 0);

/** What the shape shows at the place: nothing where it is open or transparent. */
function colourOf(shape: Shape, point: Point): number[] | undefined {
  if (shape.photo) {
    const level = levelAt(shape, point);
    return level === undefined ? undefined : [level, level, level];
  }
  const { colour } = shape;
  return isInside(shape, point) ? [colour >> 16, (colour >> 8) & 255, colour & 255] : undefined;
}

/** In mm, of a few. */
const PIXELS = 0.3;
/** In mm: the drawing has lines in their place. */
const CURVES = 0.02;

/** Where the print doesn't look like the drawing, for a person to read. A design may also be refused. */
export function printDifferences(
  { shapes: drawn, settings, isGarment }: PrintDesign,
  print: Print | string,
): string[] {
  const shapes = drawn.filter(({ leftOut }) => !leftOut);
  const { frameWidth, frameHeight, imagePrinting, inkMode } = settings;
  const { left, top, right, bottom } = boxOfJob(shapes);
  const overhangOf = (low: Point, high: Point) =>
    Math.max(-low[0], -low[1], high[0] - frameWidth, high[1] - frameHeight);
  // Above 0 nothing may be printed.
  const excess = isGarment
    ? overhangOf([left, top], [right, bottom]) + GARMENT_MARGIN
    : overhangOf([right, bottom], [left, top]);
  if (typeof print === 'string') return excess > -CURVES ? [] : [`it is refused: ${print}`];
  if (isGarment && excess > CURVES) return ['it is printed where the garment is held'];
  const { pictures, white, isMirrored = imagePrinting === true } = print;
  if (typeof imagePrinting === 'boolean' && imagePrinting !== isMirrored) {
    return [`the printer takes it for ${isMirrored ? 'mirrored' : 'upright'}`];
  }
  if (inkMode && inkMode.includes('W') !== Boolean(white)) return ['the white ink is not as ordered'];
  for (const point of probesOf(shapes)) {
    if (hasEdgeAt(point, shapes)) continue;
    const [shownX, shownY]: Point = isMirrored ? [left + right - point[0], point[1]] : point;
    // A garment lies the other way round.
    const [x, y]: Point = isGarment ? [frameWidth - shownX, frameHeight - shownY] : [shownX, shownY];
    // Films are as large as what is on them. Others are cut off, in pixels.
    const overhang = white ? Number.NEGATIVE_INFINITY : overhangOf([x, y], [x, y]);
    if (Math.abs(overhang) < PIXELS) continue;
    const isCut = overhang > 0;
    const wanted = isCut ? undefined : shapes.map((shape) => colourOf(shape, point)).findLast(Boolean);
    const seen = pictures.map((picture) => pixelAt(picture, [x, y])).findLast(isSeen);
    const isSame = wanted?.every((value, channel) => Math.abs(value - (seen?.[channel] ?? -99)) < 9) ?? !seen;
    const at = `${x.toFixed(1)}, ${y.toFixed(1)}`;
    if (!isSame) return [`${seen ?? 'nothing'} is printed at ${at} in place of ${wanted ?? 'nothing'}`];
    const hasWhite = white && pixelAt(white, [x, y])?.[0] === 0;
    if (white && hasWhite !== Boolean(wanted)) return [`the white ink is wrong at ${at}`];
  }
  return [];
}
