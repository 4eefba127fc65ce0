/*
 * Corrects camera pictures, joins them and estimates job times. A correction reads its file names
 * from the folder's configuration, checks that the rings are where the optics expect them, and
 * then resamples the picture to a fixed number of pixels per mm. Stitching places pictures by
 * their positions in mm and may cut out a part. Both work on three bytes per pixel and write their
 * result as PNG data.
 */
import { readFile } from 'node:fs/promises';
import { type Optics, pixelsPerMm, type Rings } from '@/sim/machines/gavro/optics';
import { estimateTime } from '../kit/estimate';
import { decodePng, encodePng, type Pixels } from '../kit/png';
import type { NativeService, PhoneContext } from '../service';

const SUCCESS = { code: 0, msg: 'success' };
const FILES_MISSING = { code: -1, msg: 'calibration files are missing' };
const FIND_RING_FAILED = { code: -503, msg: 'ring not found' };

/** By function of the kit: the camera whose pictures it corrects, and the resulting pixels per mm. */
const cameras: Record<number, { section: 'local' | 'global'; scale: number }> = {
  2: { section: 'local', scale: 10 },
  5: { section: 'global', scale: 5 },
};
/** The rings are darker than the bench around them. */
const DARK = 40;

/**
 * In a picture 100 pixels wide, the pixel at x 2, y 1 starts at byte (1 * 100 + 2) * 3 = 306.
 */
const offsetOf = ({ width }: Pixels, x: number, y: number) => (y * width + x) * 3;

/** Answers the place in the source picture for one in the new picture. */
type Find = (x: number, y: number) => [x: number, y: number];

/** Fills a new picture with the places of the source that `find` names. Places outside of the source stay black. */
function resample({ data: source, ...size }: Pixels, width: number, height: number, find: Find): Pixels {
  const data = new Uint8Array(width * height * 3);
  // Columns and rows are looked up once each instead of for every pixel. This holds only while the
  // x that `find` answers doesn't depend on y, nor its y on x; a rotation would need another way.
  const columns = Array.from({ length: width }, (_, x) => Math.round(find(x, 0)[0]));
  const rows = Array.from({ length: height }, (_, y) => Math.round(find(0, y)[1]));
  let at = 0;
  for (const row of rows) {
    const isInside = row >= 0 && row < size.height;
    for (const column of columns) {
      if (isInside && column >= 0 && column < size.width) {
        const from = (row * size.width + column) * 3;
        data[at] = source[from]!;
        data[at + 1] = source[from + 1]!;
        data[at + 2] = source[from + 2]!;
      }
      // Moves on for places outside of the source too, or the pixels after them would shift.
      at += 3;
    }
  }
  return { width, height, channels: 3, data };
}

interface StitchRequest {
  originData: { x: number; y: number; path: string }[];
  targetPath: string;
  mm2pix: number;
  crop: boolean;
  crop_x: number;
  crop_y: number;
  crop_width: number;
  crop_height: number;
}

/** The kit's functions for the Gavro: they correct and join the pictures of its cameras, and estimate its jobs. */
export function gavroKit({ files }: Pick<PhoneContext, 'files'>): NativeService {
  const readPicture = async (path: string) => decodePng(await readFile(files.onDisk(path)));
  const readRecord = async (path: string) => JSON.parse(await readFile(files.onDisk(path), 'utf8'));

  async function correct(folder: string, funtion: number, thickness: number): Promise<object> {
    const { section, scale } = cameras[funtion]!;
    const {
      work_w: width,
      work_h: height,
      ...names
    } = (await readRecord(`${folder}/gv_config.json`))[section];
    // The content isn't used, but a missing file stops the correction here and is answered as
    // missing calibration files.
    await readRecord(`${folder}/${names.cam}`);
    const optics: Optics & Partial<Rings> = await readRecord(`${folder}/${names.calib_json}`);
    const source = await readPicture(`${folder}/${names.src}`);
    const zoom = pixelsPerMm(optics, thickness);
    // Goes from mm on the bench to pixels of the source, with both centres on each other. At a
    // width of 400 mm, a zoom of 4 and a source 2000 pixels wide, x 300 lands at (300 - 200) * 4 +
    // 1000 = 1400.
    const find: Find = (x, y) => [
      (x - width / 2) * zoom + source.width / 2,
      (y - height / 2) * zoom + source.height / 2,
    ];
    // Looks at the first colour byte in one pixel per ring: above the limit the ring is missing.
    // Rings are numbered from 1, and optics without rings pass the check.
    const missing = (optics.rings ?? []).flatMap((ring, index) => {
      const [x, y] = find(...ring).map(Math.round) as [number, number];
      return source.data[offsetOf(source, x, y)]! > DARK ? [index + 1] : [];
    });
    if (missing.length) {
      const hint = JSON.stringify({ failed_positions: missing });
      await files.write(`${folder}/correct_ring_detect_failed.json`, hint);
      await files.write(`${folder}/correct_extract_ring_img.jpg`, await encodePng(source));
      return FIND_RING_FAILED;
    }
    // The new picture is counted in pixels, so its places are divided by the scale to get mm: 400
    // mm at 5 pixels per mm give 2000 pixels.
    const place = resample(source, width * scale, height * scale, (x, y) => find(x / scale, y / scale));
    await files.write(`${folder}/${names.correct}`, await encodePng(place));
    return SUCCESS;
  }

  async function stitch({ originData: parts, targetPath, mm2pix, ...cut }: StitchRequest): Promise<object> {
    const pictures = await Promise.all(parts.map(({ path }) => readPicture(path)));
    const left = Math.min(...parts.map(({ x }) => x));
    const top = Math.min(...parts.map(({ y }) => y));
    // The leftmost and topmost positions become 0. Parts at x 10 and 30 with 5 pixels per mm start
    // at 0 and 100.
    const places = parts.map(({ x, y }) => [(x - left) * mm2pix, (y - top) * mm2pix].map(Math.round));
    const width = Math.max(...pictures.map((picture, at) => picture.width + places[at]![0]!));
    const height = Math.max(...pictures.map((picture, at) => picture.height + places[at]![1]!));
    const whole: Pixels = { width, height, channels: 3, data: new Uint8Array(width * height * 3) };
    // Pictures are copied row by row in the order of the request, so a later one covers an earlier
    // one where they overlap.
    for (const [at, picture] of pictures.entries()) {
      const [x, y] = places[at] as [number, number];
      for (let row = 0; row < picture.height; row++) {
        const from = offsetOf(picture, 0, row);
        whole.data.set(picture.data.subarray(from, from + picture.width * 3), offsetOf(whole, x, y + row));
      }
    }
    // The cut is given in pixels of the joined picture. Where it reaches beyond the edge, it stays
    // black.
    const wanted = cut.crop
      ? resample(whole, cut.crop_width, cut.crop_height, (x, y) => [x + cut.crop_x, y + cut.crop_y])
      : whole;
    await files.write(targetPath, await encodePng(wanted));
    return SUCCESS;
  }

  return {
    correctImageGVCameraSync: ([folder, funtion, thickness]: [string, number, number]) =>
      correct(folder, funtion, thickness).catch((error) => {
        // Just a missing file becomes an answer with a code; other errors still fail the call.
        if (error.code === 'ENOENT') return FILES_MISSING;
        throw error;
      }),
    nearCamStitchSync: ([request]: [string]) => stitch(JSON.parse(request)),
    // The signal is never aborted, so an estimate that has begun can't be cancelled from here.
    calcProcessTimeCM420Sync: async ([path]: [string]) => ({
      code: 0,
      data: { processTimeSec: await estimateTime(files.onDisk(path), new AbortController().signal) },
    }),
  };
}
