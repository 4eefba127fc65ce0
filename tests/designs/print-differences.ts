import { readFile } from 'node:fs/promises';
import type { PhoneFiles } from '@/sim/phone/files';
import { decodePng, type Pixels } from '@/sim/phone/kit/png';
import { type InkedElement, type PrintedInks, readInks, wrongInkAt } from './ink-differences';
import { levelAt } from './photo';
import type { Box, Point } from './plane';
import { GARMENT_MARGIN, type PrintDesign } from './print-design';
import { hasEdgeAt, isInside, probesOf } from './probes';
import { boxOfJob, boxOfShape, type Shape } from './random-shapes';

interface Place {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** The description of a film, as the printer gets it. */
interface Film {
  imagePrinting: boolean;
  imgName: string;
  whiteLayerImgName: string;
  canvasWidth: number;
  canvasHeight: number;
  /** The film of the UV printer has a picture for each ink. These count instead of the ones above. */
  elements?: { printPos: Place; reliefPara: { output_name: string; layerDes: string } }[];
  x?: number;
  y?: number;
}

interface PrintParameters extends Film {
  uv?: {
    elements: (InkedElement & { printPos: Place; reliefPara: { imgName: string } })[];
  };
  dtf?: Film;
}

interface Picture {
  place: Place;
  pixels: Pixels;
  inks?: PrintedInks;
}

/** What the printer makes of a design, from the bottom up. */
export interface Print {
  pictures: Picture[];
  /** The white ink below a film's colours. */
  white?: Picture;
  /** Whether the printer takes the film for a mirrored one. */
  isMirrored?: boolean;
  /** Where a row of the drawing lies after its blank stretches were shortened. */
  rowOf?(y: number): number;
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
        elements.map(async (element) => ({
          ...(await load(element.reliefPara.imgName, element.printPos)),
          inks: await readInks(read, element),
        })),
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

/** Whether the choice "full" has white ink there: everywhere in the box around a shape. */
const isInBox = ([x, y]: Point, { left, top, right, bottom }: Box, reach: number) =>
  x > left - reach && x < right + reach && y > top - reach && y < bottom + reach;

/** The size of a few pixels, in mm. */
const PIXELS = 0.3;
/** How far curves may be off, in mm, as the drawing replaces them by lines. */
const CURVES = 0.02;

/** The sum of the left and the right edge of what the frame shows of a design. It is mirrored about their middle. */
function shownEdges(shapes: readonly Shape[], { frameWidth, frameHeight }: PrintDesign['settings']): number {
  const shown = shapes.filter((shape) => {
    const { left, top, right, bottom } = boxOfJob([shape]);
    return left < frameWidth && right > 0 && top < frameHeight && bottom > 0;
  });
  const { left, right } = boxOfJob(shown);
  return Math.max(left, 0) + Math.min(right, frameWidth);
}

/** Describes where the print doesn't look like the drawing. The printer may also refuse a design. */
export function printDifferences(
  { shapes: drawn, settings, isGarment }: PrintDesign,
  print: Print | string,
): string[] {
  const shapes = drawn.filter(({ leftOut }) => !leftOut);
  const { frameWidth, frameHeight, imagePrinting, inkMode } = settings;
  const { left, top, right, bottom } = boxOfJob(shapes);
  const overhangOf = (low: Point, high: Point) =>
    Math.max(-low[0], -low[1], high[0] - frameWidth, high[1] - frameHeight);
  // How far the design reaches out of the allowed area. If this is above 0, nothing may be printed.
  const excess = isGarment
    ? overhangOf([left, top], [right, bottom]) + GARMENT_MARGIN
    : overhangOf([right, bottom], [left, top]);
  if (typeof print === 'string') return excess > -CURVES ? [] : [`it is refused: ${print}`];
  if (isGarment && excess > CURVES) return ['it is printed where the garment is held'];
  const { pictures, white, isMirrored = imagePrinting === true, rowOf = (y: number) => y } = print;
  if (typeof imagePrinting === 'boolean' && imagePrinting !== isMirrored) {
    return [`the printer takes it for ${isMirrored ? 'mirrored' : 'upright'}`];
  }
  if (inkMode && inkMode.includes('W') !== Boolean(white)) return ['the white ink is not as ordered'];
  const edges = white ? left + right : shownEdges(shapes, settings);
  const boxes = settings.whiteInkLayer === 'full' ? shapes.map(boxOfShape) : [];
  for (const point of probesOf(shapes)) {
    if (hasEdgeAt(point, shapes, print.rowOf && 1)) continue;
    const shownX = isMirrored ? edges - point[0] : point[0];
    const shownY = rowOf(point[1]);
    // A garment lies the other way round.
    const [x, y]: Point = isGarment ? [frameWidth - shownX, frameHeight - shownY] : [shownX, shownY];
    // Only films show what lies beyond the frame. Other prints are cut off at its edge, to a whole pixel.
    const overhang = white ? Number.NEGATIVE_INFINITY : overhangOf(point, point);
    if (Math.abs(overhang) < PIXELS) continue;
    const isCut = overhang > 0;
    const wanted = isCut ? undefined : shapes.map((shape) => colourOf(shape, point)).findLast(Boolean);
    const seen = pictures.map((picture) => pixelAt(picture, [x, y])).findLast(isSeen);
    const isSame = wanted?.every((value, channel) => Math.abs(value - (seen?.[channel] ?? -99)) < 9) ?? !seen;
    const at = `${x.toFixed(1)}, ${y.toFixed(1)}`;
    if (!isSame) return [`${seen ?? 'nothing'} is printed at ${at} in place of ${wanted ?? 'nothing'}`];
    for (const { place, pixels, inks } of pictures) {
      const isInked = (slice: Pixels) => isSeen(pixelAt({ place, pixels: slice }, [x, y]));
      const isWithin = pixelAt({ place, pixels }, [x, y]) !== undefined;
      const wrong = inks && wrongInkAt(inks, point, { shapes, isWithin, isDrawn: isInked(pixels), isInked });
      if (wrong) return [`${wrong} at ${at}`];
    }
    const hasWhite = white && pixelAt(white, [x, y])?.[0] === 0;
    const isBoxed = boxes.some((box) => isInBox(point, box, -1));
    if (!isBoxed && boxes.some((box) => isInBox(point, box, 1))) continue;
    if (white && hasWhite !== (isBoxed || Boolean(wanted))) return [`the white ink is wrong at ${at}`];
  }
  return [];
}
