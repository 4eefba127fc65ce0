/*
 * Answers questions about scans that the simulated sensor has left in a folder. One entry point
 * picks the work by `processMode`: it joins strips into a picture of the plate, copies pictures,
 * or hands the facts of the newest scan to the calibration code. Those facts travel inside the
 * picture files, so each scan is split before use.
 */
import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { CisProcessMode } from '@/exts/PV220/scan/scan-modes';
import type { SensorFacts } from '@/sim/machines/uv/image-sensor';
import { decodePng, encodePng, type Pixels } from '../kit/png';
import type { NativeService, PhoneContext } from '../service';
import { readCalibrationScan } from './xwasm-uv-calibration';

const SUCCESS = 0;
const FAILED = 1;
const PIXELS_PER_MM = 2;
const BESIDE_PLATE = 150;

/**
 * The paths are relative to the folder of the parameter file. Unlisted values are kept, because
 * the calibrations read their own from the same object.
 */
interface Parameters {
  processMode: string;
  inputPath: string;
  outputPath: string;
  cropExpandMm?: number;
  [parameter: string]: unknown;
}

interface Scan {
  facts: SensorFacts;
  picture?: Buffer;
}

/** The simulated sensor adds to the end of each picture what it has seen. */
function readScan(file: Buffer): Scan {
  // A file without this mark gives -1, so the parse below starts at 0 and takes the whole file as
  // facts. With 5000 bytes of picture the mark is at 5000 and the facts start at 5001.
  const end = file.lastIndexOf('\n{');
  const facts = JSON.parse(file.subarray(end + 1).toString());
  return end > 0 ? { facts, picture: file.subarray(0, end) } : { facts };
}

/** Puts the strips below each other, with a margin on each side. */
function stack(strips: readonly Pixels[], margin: number): Pixels {
  // The first strip sets the width for all, so the strips must be equally wide. Two strips of 100
  // by 40 with a margin of 10 give a picture of 120 by 100.
  const inner = strips[0]!.width;
  const width = inner + 2 * margin;
  const height = strips.reduce((sum, strip) => sum + strip.height, 2 * margin);
  const data = new Uint8Array(width * height * 3).fill(BESIDE_PLATE);
  let top = margin;
  for (const strip of strips) {
    for (let row = 0; row < strip.height; row++) {
      const source = strip.data.subarray(row * inner * 3, (row + 1) * inner * 3);
      // Rows are copied one by one because the target is wider than the strip; the untouched bytes
      // on both sides keep the grey fill.
      data.set(source, ((top + row) * width + margin) * 3);
    }
    top += strip.height;
  }
  return { width, height, channels: 3, data };
}

/** Reads what the strip sensor of a UV printer has seen. */
export function uvScanKit({ files }: PhoneContext): NativeService {
  /** Reads the scans in the order of their numbers. */
  async function readScans(folder: string): Promise<Scan[]> {
    const names = (await readdir(folder)).filter((name) => /^\d+\.jpe?g$/.test(name));
    // Compares numbers, since as text 10.jpg would come before 2.jpg and the strips would be
    // joined in the wrong order.
    const sorted = names.sort((a, b) => Number.parseInt(a, 10) - Number.parseInt(b, 10));
    return Promise.all(sorted.map(async (name) => readScan(await readFile(join(folder, name)))));
  }

  async function readLatest(folder: string): Promise<Scan> {
    const names = await readdir(folder);
    const times = await Promise.all(names.map(async (name) => (await stat(join(folder, name))).mtimeMs));
    // If several files share the newest time, the first one listed wins.
    return readScan(await readFile(join(folder, names[times.indexOf(Math.max(...times))]!)));
  }

  return {
    DTFCISGetResultSync: async ([dir, name]: [string, string]) => {
      const parameters: Parameters = JSON.parse(await readFile(files.onDisk(`${dir}/${name}`), 'utf8'));
      const { processMode, inputPath, outputPath, cropExpandMm = 0 } = parameters;
      const input = files.onDisk(`${dir}/${inputPath}`);
      const answer = (result: object) => ({
        code: SUCCESS,
        message: 'success',
        data: { result: JSON.stringify({ resultCode: SUCCESS, ...result }) },
      });
      if (processMode === CisProcessMode.IMG_STITCHING) {
        // Drops scans that hold facts but no picture.
        const pictures = (await readScans(input)).flatMap(({ picture }) => picture ?? []);
        if (!pictures.length) return { code: FAILED, message: 'no pictures' };
        const strips = await Promise.all(pictures.map(decodePng));
        const plate = await encodePng(stack(strips, cropExpandMm * PIXELS_PER_MM));
        await files.write(`${dir}/${outputPath}`, plate);
        return answer({});
      }
      if (processMode === CisProcessMode.GET_ACBS_IMAGE) {
        const pictures = (await readdir(input)).filter((file) => !file.startsWith('.'));
        for (const picture of pictures) {
          await files.write(`${dir}/${outputPath}/${picture}`, await readFile(join(input, picture)));
        }
        return answer({});
      }
      if (processMode === CisProcessMode.XY_AXIS_CALIBRATE) return answer({ adjustHeight: 0 });
      // Any other mode is a calibration, judged by the newest scan alone. No finding becomes a
      // failure that names the mode.
      const found = readCalibrationScan((await readLatest(input)).facts, parameters);
      return found ? answer(found) : { code: FAILED, message: `nothing found: ${processMode}` };
    },
  };
}
