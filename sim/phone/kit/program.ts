import { createWriteStream } from 'node:fs';
import { readFile, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import type { ProcessElement, ProcessParams } from '@/gcode/job/types';
import { MoveWriter, machineAxes } from './axes';
import { decodeGrey, encodeGrey } from './grey-image';
import { drawPreview } from './preview';
import { rasterMoves } from './raster-moves';
import { vectorMoves } from './vector-moves';

interface Manifest {
  head: string;
  tail: string;
  params: ProcessParams;
  elements: ProcessElement[];
}

export interface ProgramRequest {
  /** The job folder. */
  folder: string;
  manifestName: string;
  output: string;
  /** Gets a picture of what the program burns. */
  preview?: string;
  signal: AbortSignal;
}

/** Writes the program of a job folder. Whatever ends it early, no program is left, an older one included. */
export async function writeProgram(request: ProgramRequest): Promise<void> {
  const { folder, manifestName, output, preview, signal } = request;
  await rm(output, { force: true });
  const manifest: Manifest = JSON.parse(await readFile(join(folder, manifestName), 'utf8'));
  const unfinished = `${output}.part`;
  try {
    await pipeline(programText(manifest, folder), createWriteStream(unfinished), { signal });
    // After the program: an older preview counts as that of another job.
    if (preview && manifest.elements.length > 0) {
      await writeFile(preview, await encodeGrey(await drawPreview(manifest.elements, folder)));
    }
    signal.throwIfAborted();
    await rename(unfinished, output);
  } finally {
    await rm(unfinished, { force: true });
  }
}

/** One element after the other, with only its own file in memory. */
async function* programText(
  { head, tail, params, elements }: Manifest,
  folder: string,
): AsyncGenerator<string> {
  const axes = machineAxes(params.transform ?? []);
  yield lines(head);
  for (const element of [...elements].sort(byOrder)) {
    yield lines(element.head ?? '');
    const file = await readFile(join(folder, element.filename!));
    const moves = new MoveWriter(axes, element.speed ?? 0);
    const passes = Math.max(1, Number(element.repeat ?? 1));
    if (element.type === 'bitmap') {
      const image = await decodeGrey(file);
      for (let pass = 0; pass < passes; pass++) yield* rasterMoves(element, image, { moves, pass });
    } else {
      const svg = file.toString();
      for (let pass = 0; pass < passes; pass++) yield* vectorMoves(element, svg, moves);
    }
    yield lines(element.tail ?? '');
  }
  yield tail;
}

const byOrder = (a: ProcessElement, b: ProcessElement) =>
  (a.layer_id ?? 0) - (b.layer_id ?? 0) || (a.priority_id ?? 0) - (b.priority_id ?? 0);

/** A template may end without a line break. */
const lines = (text: string) => (!text || text.endsWith('\n') ? text : `${text}\n`);
