/*
 * Turns a DXF drawing or a picture into outlines and draws them as a bitmap, with the heavy steps
 * done in workers. A DXF file takes one call; a picture is read to pixels, split into a bitmap for
 * each colour, traced and joined to one outline per colour. Both ways end in the same Outlines,
 * which drawOutlines() passes on to the studio worker.
 */
import { dxfWorker, potraceWorker, svgPathCombinedWorker } from '@/main/hotfix/workers';
import { PortReplyClient } from '@/main/hotfix/workers/worker-client';
import type { Outline, StudioOperations } from './studio';

export const studio = new PortReplyClient<StudioOperations>(
  () => new Worker(new URL('./studio.ts', import.meta.url), { type: 'module' }),
);

/**
 * The size is in the same unit as the coordinates of the paths, as drawOutlines() scales both
 * alike.
 */
export interface Outlines {
  outlines: Outline[];
  size: { width: number; height: number };
  unit: string;
}

/** Sends one outline at a time: all of a large drawing together would hold up the page. */
export async function drawOutlines({ outlines, size }: Outlines, pixels: number) {
  // Sets up the canvas that the following calls draw on, so it has to be answered first.
  await studio.call('startDrawing', [size, pixels]);
  let count = 0;
  // The sum is read before the await, so these calls must stay one after another; run side by side
  // they would overwrite each other's counts.
  for (const outline of outlines) count += await studio.call('addOutline', [outline]);
  const { picture } = await studio.call('finishDrawing', []);
  return { picture, count };
}

export function stopReading(): void {
  for (const worker of [studio, dxfWorker, potraceWorker, svgPathCombinedWorker]) worker.stop();
}

/** Reads the outlines of a DXF drawing or of a picture. The page shows the messages of its errors to the user. */
export async function readOutlines(
  file: File,
  colourDistance: number,
  onProgress: (text: string) => void,
): Promise<Outlines> {
  // The name is tested first, as browsers often know no type for DXF files.
  if (/\.dxf$/i.test(file.name)) return readDrawing(file, onProgress);
  if (file.type.startsWith('image/')) return tracePhoto(file, colourDistance, onProgress);
  throw new Error(`"${file.name}" is neither a DXF drawing nor a picture.`);
}

async function readDrawing(file: File, onProgress: (text: string) => void): Promise<Outlines> {
  onProgress('Reading the drawing');
  const { svg, res } = await dxfWorker.call('preprocess', {
    text: file,
    options: { isFrameOnly: true },
  });
  if (svg === '') throw new Error(`"${file.name}" is damaged, or no DXF drawing.`);
  if (res.length === 0) throw new Error(`"${file.name}" has no outlines.`);
  // The first element, the whole match, is skipped. Text with width="120.5mm" height="80mm" gives
  // 120.5 and 80.
  const [, width, height] = svg.match(/width="([\d.e+-]+)mm" height="([\d.e+-]+)mm"/)!;
  return { outlines: res, size: { width: Number(width), height: Number(height) }, unit: 'mm' };
}

/** Specks of up to this part of the picture are left out. */
const SPECK = 1 / 200_000;

async function tracePhoto(
  file: File,
  colourDistance: number,
  onProgress: (text: string) => void,
): Promise<Outlines> {
  onProgress('Sorting the colours');
  // A failure of this call, running out of time included, reaches the user as a message about the
  // file.
  const { data, width, height } = await studio.call('readPhoto', [file], { timeoutMs: 20_000 }).catch(() => {
    throw new Error(`"${file.name}" is damaged, or no picture.`);
  });
  // The buffer is transferred and not copied, so data is empty on this side afterwards; width and
  // height were taken out as numbers and remain usable.
  const bitmaps = Object.entries(
    await potraceWorker.call('imageDataToBitmap', [{ data }, colourDistance, width, height], {
      transfer: [data.buffer],
    }),
  );
  const outlines: Outline[] = [];
  for (const [at, [key, bitmap]] of bitmaps.entries()) {
    onProgress(`Tracing colour ${at + 1} of ${bitmaps.length}`);
    // The limit grows with the picture: 4000 × 3000 pixels divided by 200,000 allow specks of up
    // to 60 pixels.
    const svgs = await potraceWorker.call('findPath', [bitmap, 0, width * height * SPECK, 1], {
      transfer: [bitmap.data.buffer],
    });
    const paths = await svgPathCombinedWorker.call('combinedPath', [svgs]);
    // Joined to one path so that the even-odd fill can cut the holes out of the shapes. A colour
    // that leaves no paths adds no outline.
    if (paths.length > 0) outlines.push({ dPath: paths.join(''), color: `rgb(${key})`, isFilled: true });
  }
  if (outlines.length === 0) throw new Error(`"${file.name}" is empty.`);
  return { outlines, size: { width, height }, unit: 'pixels' };
}
