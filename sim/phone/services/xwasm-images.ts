/*
 * Runs the steps that turn pictures into data for a job: grey levels, resizing, dithering, masks
 * and relief layers. The page links the steps through files: most bitmap steps write their result
 * beside the input with an added suffix and answer the full path, which the next step can take. As
 * raw pixel files don't hold their size, the page passes width and height along.
 */
import { readFile } from 'node:fs/promises';
import { dither } from '../kit/dither';
import { drawSvg } from '../kit/fill';
import { decodeGrey, encodeGrey, type GreyImage, greyOf, resizeGrey, WHITE } from '../kit/grey-image';
import { cutByMask } from '../kit/mask-cut';
import { encodePng } from '../kit/png';
import { reliefLayers } from '../kit/relief';
import type { NativeService, PhoneContext } from '../service';

const SUCCESS = { code: 0 };

/** Pixel files only contain the bytes: RGBA as the canvas exports them, and grey levels between the steps. */
export function imageKit({ files }: PhoneContext): NativeService {
  async function readPixels(path: string, size?: { width: number; height: number; channels: number }) {
    const bytes = await readFile(files.onDisk(path));
    // A picture of 10 x 10 pixels with 4 channels must have exactly 400 bytes. The check catches a
    // wrong size before it would shift the rows. Without a size, any length is accepted.
    if (size && bytes.length !== size.width * size.height * size.channels) {
      throw new Error(`${path} does not hold ${size.width} x ${size.height} pixels`);
    }
    return bytes;
  }

  /** Writes the result of a step, and answers its path. */
  async function write(path: string, content: Uint8Array): Promise<string> {
    await files.write(path, content);
    return files.fullPath(path);
  }

  const readGrey = async (path: string, width: number, height: number): Promise<GreyImage> => ({
    width,
    height,
    data: await readPixels(path, { width, height, channels: 1 }),
  });

  return {
    bitmap_processGray: async ([path, width, height, destWidth, destHeight, mode, threshold]: [
      path: string,
      width: number,
      height: number,
      destWidth: number,
      destHeight: number,
      mode: string,
      threshold: number,
    ]) => {
      const size = { width, height, channels: 4 };
      const grey = greyOf({ ...size, data: await readPixels(path, size) });
      // Dithering comes last, as resizing afterwards would blend its dots into grey levels again.
      const image = dither(resizeGrey(grey, destWidth, destHeight), mode, threshold);
      return write(`${path}_gray.png`, await encodeGrey(image));
    },
    bitmap_BytesArrayToImg: async ([output, path, width, height]: [string, string, number, number]) => {
      const size = { width, height, channels: 4 };
      return write(output, await encodePng({ ...size, data: await readPixels(path, size) }));
    },
    bitmap_dataToGray: async ([path, alphaPath]: [string, string]) => {
      // No size is given here, so the pixels are treated as a single row: 400 bytes are 100 pixels
      // by 1. The result has one byte per pixel in the same order.
      const data = await readPixels(path);
      if (alphaPath) {
        // The alpha values must be saved first, because the loop below overwrites them in the same
        // buffer.
        await files.write(alphaPath, alphaOf(data));
        // The transparency is applied later, when both files are put together again.
        for (let at = 3; at < data.length; at += 4) data[at] = WHITE;
      }
      return write(`${path}_gray`, greyOf({ width: data.length / 4, height: 1, channels: 4, data }).data);
    },
    bitmap_resize: async ([path, width, height, destWidth, destHeight]: [
      path: string,
      width: number,
      height: number,
      destWidth: number,
      destHeight: number,
    ]) => {
      const { data } = resizeGrey(await readGrey(path, width, height), destWidth, destHeight);
      return write(`${path}_resized`, data);
    },
    bitmap_calDataWithMode: async ([mode, path, width, height, threshold]: [
      mode: string,
      path: string,
      width: number,
      height: number,
      threshold: number,
    ]) => write(`${path}_dithered`, dither(await readGrey(path, width, height), mode, threshold).data),
    // Without an alpha path the picture has one channel. With one, both files must have the same
    // size, and their bytes alternate: the levels 10, 20 with the alpha values 255, 0 become 10,
    // 255, 20, 0.
    bitmap_grayDataToImg: async ([path, width, height, alphaPath]: [string, number, number, string]) => {
      const { data } = await readGrey(path, width, height);
      if (!alphaPath) return write(`${path}.png`, await encodeGrey({ width, height, data }));
      const alpha = await readGrey(alphaPath, width, height);
      const both = new Uint8Array(data.length * 2);
      for (const [at, level] of data.entries()) both.set([level, alpha.data[at]!], at * 2);
      return write(`${path}.png`, await encodePng({ width, height, channels: 2, data: both }));
    },

    /** Renders documents by name; each becomes a picture of that name. */
    svgJsonToPng: async ([json, folder]: [string, string]) => {
      const documents: Record<string, string>[] = JSON.parse(await readFile(files.onDisk(json), 'utf8'));
      // The list holds records of name and drawing, which are flattened into pairs. They are drawn
      // one after the other, so of two equal names the later one stays.
      for (const [name, svg] of documents.flatMap(Object.entries<string>)) {
        await files.write(`${folder}/${name}.png`, await encodeGrey(drawSvg(svg)));
      }
      return SUCCESS;
    },
    cropCanvasElementsWithMask: async ([config, , output]: [string, string, string]) => {
      const job = JSON.parse(await readFile(files.onDisk(config), 'utf8'));
      // The job names its files by the phone's paths, so the cutter is given a function to find
      // them on disk.
      const elements = await cutByMask(job, (path) => files.onDisk(path));
      await files.write(output, JSON.stringify({ elements }));
      return SUCCESS;
    },
    sliceImage: async ([count, path, folder, id]: [number, string, string, string]) => {
      const image = await decodeGrey(await readFile(files.onDisk(path)));
      let layer = 0;
      for (const slice of reliefLayers(image, count)) {
        // The number is raised before use, so the files of id "a" are a-1.png, a-2.png and so on,
        // in the order in which the layers come.
        await files.write(`${folder}/${id}-${++layer}.png`, await encodeGrey(slice));
      }
      return SUCCESS;
    },
  };
}

function alphaOf(rgba: Uint8Array): Uint8Array {
  const alpha = new Uint8Array(rgba.length / 4);
  // Alpha is the fourth byte of a pixel: for the pixel at index 2 that is byte 2 * 4 + 3 = 11.
  for (let at = 0; at < alpha.length; at++) alpha[at] = rgba[at * 4 + 3] ?? WHITE;
  return alpha;
}
