import { readFile } from 'node:fs/promises';
import { GcodeFileLayout } from '@/gcode/job/file-layout';
import type { CanvasElement } from '@/gcode/job/types';
import { estimateTime } from '../kit/estimate';
import { dilatePath } from '../kit/kerf';
import { writeProgram } from '../kit/program';
import { readSvg } from '../kit/svg-document';
import type { NativeService, PhoneContext } from '../service';

/**
 * A project as the simulated phone stores it: the displays are already in the form in which the canvas exports them for
 * jobs.
 */
interface Project {
  canvas: { id: string; displays: CanvasElement[] }[];
}

const SUCCESS = { code: 0 };
const CANCELLED = { code: 1, message: 'cancelled' };
const FAILED = { code: -1 };

/** Work of one kind. A cancel ends all of it that is running. */
class CancellableWork {
  private readonly runs = new Set<AbortController>();

  async run<T>(work: (signal: AbortSignal) => Promise<T>): Promise<T | typeof CANCELLED> {
    const run = new AbortController();
    this.runs.add(run);
    try {
      return await work(run.signal);
    } catch (error) {
      if (run.signal.aborted) return CANCELLED;
      throw error;
    } finally {
      this.runs.delete(run);
    }
  }

  readonly cancel = () => {
    for (const run of this.runs) run.abort();
    return SUCCESS;
  };
}

export function programKit({ files }: PhoneContext): NativeService {
  const generation = new CancellableWork();
  const estimation = new CancellableWork();

  const estimate = ([path]: [string]) =>
    estimation.run(async (signal) => ({ code: 0, time: await estimateTime(files.onDisk(path), signal) }));

  return {
    genGCode: ([folder, output, program, manifestName]: [string, string, string, string]) => {
      if (program !== 'genGCodeSync') throw new Error(`the simulated kit has no ${program}`);
      return generation.run(async (signal) => {
        const target = await files.target(output);
        const isJob = manifestName === GcodeFileLayout.manifest;
        const preview = isJob ? await files.target(GcodeFileLayout.previewPath) : undefined;
        await writeProgram({ folder: files.onDisk(folder), manifestName, output: target, preview, signal });
        const path = files.fullPath(output);
        return { code: 0, gcode: path, outputFile: path };
      });
    },
    genGCodeCancel: generation.cancel,
    estimatedTime: estimate,
    calcuProcTime_file: estimate,
    cancelEstimateSync: estimation.cancel,

    DilatePathSync: async ([source, distance, target]: [string, number, string]) => {
      const svg = await readFile(files.onDisk(source), 'utf8');
      const { paths } = readSvg(svg);
      const dilated = await Promise.all(paths.map(({ pathData }) => dilatePath(pathData, distance)));
      // The document keeps its box, which places it on the canvas.
      await files.write(
        target,
        svg.replace(/(?<= d=")[^"]*/g, () => dilated.shift()!),
      );
      return SUCCESS;
    },

    /** Writes the displays of one canvas from a project file. If it can't convert the file, it writes nothing. */
    parseVyx2CanvasData: async ([project, output, canvasId]: [string, string, string]) => {
      const { canvas }: Partial<Project> = JSON.parse(await readFile(files.onDisk(project), 'utf8'));
      const displays = canvas?.find(({ id }) => id === canvasId)?.displays;
      if (!displays) return FAILED;
      await files.write(output, JSON.stringify(displays));
      return SUCCESS;
    },
  };
}
