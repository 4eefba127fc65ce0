import { createWriteStream } from 'node:fs';
import { readFile, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import type { ProcessElement, ProcessParams } from '@/gcode/job/types';
import { MoveWriter, machineAxes } from './axes';
import { decodeGrey, encodeGrey } from './grey-image';
import { JobPreview } from './preview';
import { rasterMoves } from './raster-moves';
import { outlinesOf, vectorMoves } from './vector-moves';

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
  /** The file for a picture of what the program burns. */
  preview?: string;
  signal: AbortSignal;
}

/** Writes the program of a job folder. If anything interrupts this, no program is left, not even an older one. */
export async function writeProgram(request: ProgramRequest): Promise<void> {
  const { folder, manifestName, output, preview, signal } = request;
  await rm(output, { force: true });
  const manifest: Manifest = JSON.parse(await readFile(join(folder, manifestName), 'utf8'));
  const unfinished = `${output}.part`;
  try {
    const drawing = preview && manifest.elements.length > 0 ? new JobPreview(manifest.elements) : undefined;
    await pipeline(programText(manifest, folder, drawing), createWriteStream(unfinished), { signal });
    // After the program: an older preview counts as that of another job.
    if (drawing) await writeFile(preview!, await encodeGrey(drawing.picture));
    signal.throwIfAborted();
    await rename(unfinished, output);
  } finally {
    await rm(unfinished, { force: true });
  }
}

/** Writes one element after the other, and only holds the file of the present one in memory. */
async function* programText(
  { head, tail, params, elements }: Manifest,
  folder: string,
  preview?: JobPreview,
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
      preview?.addImage(element, image);
      for (let pass = 0; pass < passes; pass++) yield* rasterMoves(element, image, { moves, pass });
    } else {
      const outlines = outlinesOf(element, file.toString());
      preview?.addOutlines(outlines);
      for (let pass = 0; pass < passes; pass++) yield* vectorMoves(outlines, element.power ?? 0, moves);
    }
    yield lines(element.tail ?? '');
  }
  yield tail;
}

const byOrder = (a: ProcessElement, b: ProcessElement) =>
  (a.layer_id ?? 0) - (b.layer_id ?? 0) || (a.priority_id ?? 0) - (b.priority_id ?? 0);

/** A template may end without a line break. */
const lines = (text: string) => (!text || text.endsWith('\n') ? text : `${text}\n`);
