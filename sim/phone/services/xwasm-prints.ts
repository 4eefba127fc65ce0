/*
 * Draws the pictures of a design as PNG files and writes simulated print data for it. The calls
 * that make print data share `process`, which reads a parameter file, derives an estimate from it
 * and, unless just the estimate is wanted, writes one file per pass. The picture export works on
 * its own and leaves nothing in memory for a later call. The one state that calls share is an
 * abort controller, which a cancel fires and replaces.
 */
import { readFile } from 'node:fs/promises';
import { isNamed } from '@/gcode/job/component-parts';
import type { CanvasElement } from '@/gcode/job/types';
import { encodePng, type Pixels } from '../kit/png';
import { drawDesign, mirror, whiteLayerOf } from '../kit/print-picture';
import type { NativeService, PhoneContext } from '../service';

interface PrintOptions {
  query?: 'all' | string[];
  objShot: { scaleNum: number };
  mirrorFlip?: string;
  binaryImg?: { enabled: boolean };
  nonReductionImg?: { enabled: boolean };
  canvas_id?: string;
}

interface PrnParam {
  onlyWorkDes: boolean;
  canvasWidth?: number;
  canvasHeight?: number;
  printDataPara: { printPassNum?: number; colorNum: number };
  process: { printNum?: number };
}

const SUCCESS = { code: 0 };
const CANCELLED = { code: 1, message: 'cancelled' };

/** The size of the print data for one pass, in bytes. */
const PASS_SIZE = 4096;
/** How much of the film a pass takes, and how long it prints. */
const PASS_MM = 50;
const PASS_SECONDS = 6;
const PASS_MS = 100;
/** How much of each ink a square metre takes, in ml. */
const INK = 12;

/** Draws the pictures of a print, and makes its data as the printers' own raster image processors do. */
export function printKit({ files }: PhoneContext): NativeService {
  // Runs that start before the next cancel share this controller. Each keeps the signal it began
  // with, so a replacement doesn't affect it.
  let running = new AbortController();

  // An unknown canvas counts as an empty one, so it ends in the same error as a canvas whose
  // displays are all hidden or not asked for.
  async function displaysOf(project: string, { canvas_id, query = 'all' }: PrintOptions) {
    const { canvas } = JSON.parse(await readFile(files.onDisk(project), 'utf8')) as {
      canvas: { id: string; displays: CanvasElement[] }[];
    };
    const displays = canvas.find(({ id }) => id === canvas_id)?.displays ?? [];
    const named = query === 'all' ? undefined : new Set(query);
    // A display without a `visible` value counts as visible; just an explicit false hides it.
    const wanted = displays.filter(
      (display) => display.visible !== false && (!named || isNamed(display, named)),
    );
    if (wanted.length === 0) throw new Error(`the canvas ${canvas_id} shows nothing to print`);
    return wanted;
  }

  const readParam = async (folder: string, name: string): Promise<PrnParam> =>
    JSON.parse(await readFile(files.onDisk(`${folder}/${name}`), 'utf8'));

  /** Estimates the time and the ink of a print. */
  function describe({ canvasWidth = 0, canvasHeight = 0, printDataPara, process }: PrnParam) {
    // A height of 120 mm needs ceil(120 / 50) = 3 passes, and two copies make that 6, or 36
    // seconds. A missing or zero height still gives one pass per copy.
    const totalPdFileNum = Math.max(1, Math.ceil(canvasHeight / PASS_MM)) * (process.printNum ?? 1);
    // The sides are in mm, hence the division by 1e6 to get square metres: 300 by 200 mm takes
    // 0.72 ml of each ink.
    const amount = (canvasWidth * canvasHeight * INK) / 1e6;
    const inkVolume = {
      C: amount,
      M: amount,
      Y: amount,
      K: amount,
      W: printDataPara.colorNum > 4 ? amount : 0,
    };
    return {
      canvasWidth,
      canvasHeight,
      projectInfo: {
        estimateTime: totalPdFileNum * PASS_SECONDS,
        inkVolume,
        pdFileSize: PASS_SIZE,
        totalPdFileNum,
        pictureW: canvasWidth,
        pictureH: canvasHeight,
      },
    };
  }

  async function process(folder: string, config: string, output: string): Promise<object> {
    // Taken before the first await, so that a cancel during the reading of the parameters also
    // ends this run.
    const { signal } = running;
    const param = await readParam(folder, config);
    const work = describe(param);
    // In this case `output` receives the estimate itself, and no pass is made.
    if (param.onlyWorkDes) {
      await files.write(output, JSON.stringify(work));
      return SUCCESS;
    }
    const { totalPdFileNum, inkVolume } = work.projectInfo;
    await files.write(`${folder}/printInfoOut.json`, JSON.stringify({ inkVolume }));
    await files.write(`${folder}/PV21.pd`, new Uint8Array(PASS_SIZE));
    for (let pass = 1; pass <= totalPdFileNum; pass++) {
      await new Promise((resolve) => setTimeout(resolve, PASS_MS));
      // Checked after the wait and before the write: a cancelled run adds no further pass, but the
      // files of earlier passes stay.
      if (signal.aborted) return CANCELLED;
      await files.write(`${folder}/passdata_${pass}.pd`, new Uint8Array(PASS_SIZE));
      // Follows the pass's own file, so the percentage counts finished passes: with three of them
      // it reads 33, 67 and 100.
      await files.write(`${folder}/progressValue.txt`, String(Math.round((pass / totalPdFileNum) * 100)));
    }
    // Comes last, so a cancelled run never writes `output`.
    await files.write(output, '');
    return SUCCESS;
  }

  return {
    /** Uses the same names for the pictures of a print and of its preview. */
    exportPrintImg: async ([project, folder, optionsPath]: [string, string, string]) => {
      const options: PrintOptions = JSON.parse(await readFile(files.onDisk(optionsPath), 'utf8'));
      const displays = await displaysOf(project, options);
      const { picture, ...box } = await drawDesign(displays, options.objShot.scaleNum, (path) =>
        files.onDisk(path),
      );
      // Mirroring affects what is printed, including the white layers made from it. The thumbnail
      // keeps the orientation of the design.
      const printed = options.mirrorFlip?.includes('x') ? mirror(picture) : picture;
      const write = async (name: string, pixels: Pixels) => {
        await files.write(`${folder}/${name}`, await encodePng(pixels));
        return name;
      };
      const hasWhite = options.binaryImg?.enabled;
      const names = {
        rawColor: await write('preLook.png', printed),
        thumb: await write('preLook.thumb.png', picture),
        whiteLayer: hasWhite ? await write('whiteLayer.png', whiteLayerOf(printed)) : '',
        retainedWhite: options.nonReductionImg?.enabled
          ? await write('retainedWhite.png', whiteLayerOf(printed))
          : '',
      };
      // The inner `data` is a JSON string, so a caller has to parse it once more. It also holds
      // what `drawDesign` returns besides the picture.
      return { ...SUCCESS, data: { data: JSON.stringify({ ...names, ...box }) } };
    },
    generatePrnSync: ([folder, config, output]: [string, string, string]) => process(folder, config, output),
    // Does the same work, but takes the output before the config.
    generatePrnSyncPV230: ([folder, output, config]: [string, string, string]) =>
      process(folder, config, output),
    terminatePVFileProcess: () => {
      // The abort has to come first. After a swap it would hit the new controller, and the running
      // passes would go on.
      running.abort();
      running = new AbortController();
      return SUCCESS;
    },
  };
}
