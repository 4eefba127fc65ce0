import { createReadStream } from 'node:fs';
import { createInterface } from 'node:readline';
import { ProgramReader, secondsOf } from './program-reader';

/** How long a program runs, in seconds, from the lengths and feeds of its moves. */
export async function estimateTime(file: string, signal: AbortSignal): Promise<number> {
  const reader = new ProgramReader();
  let seconds = 0;
  for await (const line of createInterface({ input: createReadStream(file, { signal }) })) {
    for (const move of reader.read(line)) seconds += secondsOf(move);
  }
  signal.throwIfAborted();
  return seconds;
}
