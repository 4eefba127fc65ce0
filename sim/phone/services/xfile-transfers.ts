/*
 * Moves files between the simulated phone and servers on the same computer. The methods start a
 * transfer without waiting for it and answer true; progress, result and failure reach the caller
 * later as pushed events. Running downloads are held by task id, uploads in a single variable,
 * each with an abort controller. Cancelling just aborts the signal: the running transfer then
 * fails and reports its own end.
 */
import { createWriteStream } from 'node:fs';
import { readFile, rename } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';
import { isLoopback } from '../../loopback';
import type { Caller, NativeService, PhoneContext } from '../service';

const PIECE = 65_536;

const DOWNLOAD = { failed: -1, network: -2, cancelled: -3, progress: 0, done: 1 } as const;

/**
 * Called before any request is made, inside the transfer's error handling, so a refused address
 * ends as a failed transfer and not as a failed call.
 */
function assertLocal(url: string): void {
  if (!isLoopback(new URL(url).hostname)) throw new Error('the simulated phone reaches this computer only');
}

/** A program on its way, and how much of it has left the phone. */
async function* inPieces(program: Buffer, report: (percent: number) => void) {
  // A program of 100,000 bytes goes out in two pieces, reported as 65 and 100; without the cap the
  // second would be 131. The report comes after the yield, so it runs once the reader asks for
  // more. An empty program yields and reports nothing.
  for (let at = 0; at < program.length; at += PIECE) {
    yield program.subarray(at, at + PIECE);
    report(Math.min(Math.floor(((at + PIECE) / program.length) * 100), 100));
  }
}

/** Transfers are answered at once; progress and end follow as events. */
export function transferMethods({ files }: PhoneContext): NativeService {
  const downloads = new Map<string, AbortController>();
  let upload: AbortController | undefined;

  async function download(url: string, path: string, taskId: string, caller: Caller): Promise<void> {
    const abort = new AbortController();
    // This runs before the first await, so a cancel directly after the start already finds the
    // task.
    downloads.set(taskId, abort);
    const report = (code: number, rest: object = {}) =>
      caller.push('downloadFile', { taskId, code, ...rest });
    // A file is complete before it gets its name, as half of it must not be taken for the whole.
    const part = `${path}.part`;
    try {
      assertLocal(url);
      const response = await fetch(url, { signal: abort.signal });
      if (!response.ok || !response.body) throw new Error(`${url} answers ${response.status}`);
      // A missing header becomes 0, and then no progress is reported, as there is nothing to
      // divide by.
      const total = Number(response.headers.get('content-length'));
      const count = async function* (chunks: AsyncIterable<Uint8Array>) {
        let received = 0;
        for await (const chunk of chunks) {
          yield chunk;
          received += chunk.length;
          if (total) report(DOWNLOAD.progress, { progressValue: Math.floor((received / total) * 100) });
        }
      };
      const file = createWriteStream(await files.target(part));
      await pipeline(response.body as AsyncIterable<Uint8Array>, count, file, { signal: abort.signal });
      await rename(files.onDisk(part), files.onDisk(path));
      report(DOWNLOAD.done, { path: files.fullPath(path) });
    } catch (error) {
      await files.remove(part);
      console.warn(`[phone] download failed: ${(error as Error).message}`);
      // The abort is checked first because it also arrives here as an error. Of the others, a
      // TypeError is what fetch throws when the connection fails.
      if (abort.signal.aborted) report(DOWNLOAD.cancelled);
      else report(error instanceof TypeError ? DOWNLOAD.network : DOWNLOAD.failed);
    } finally {
      downloads.delete(taskId);
    }
  }

  return {
    downloadFile: ([url, path, taskId]: [string, string, string], caller) => {
      void download(url, path, taskId, caller);
      return true;
    },
    cancelDownloadFile: ([taskId]: [string]) => {
      downloads.get(taskId)?.abort();
      return true;
    },
    uploadGcode: (
      [url, head, tail, path, useFormData, contentType]: [string, string, string, string, boolean, string],
      caller,
    ) => {
      // The variable holds the latest upload, so that is the one a cancel stops.
      upload = new AbortController();
      const { signal } = upload;
      const send = async () => {
        assertLocal(url);
        const program = Buffer.concat([
          Buffer.from(head),
          await readFile(files.onDisk(path)),
          Buffer.from(tail),
        ]);
        const report = (percent: number) => caller.push('uploadGcode', percent);
        report(0);
        const form = new FormData();
        form.append('file', new Blob([program], { type: contentType }), 'gcode.txt');
        // A form is sent without a content type, as fetch adds one with the boundary, and its
        // progress is just 0 and 100. A streamed body needs `duplex: 'half'`, or fetch refuses it.
        const request = useFormData
          ? { body: form }
          : { body: inPieces(program, report), headers: { 'Content-Type': contentType }, duplex: 'half' };
        const response = await fetch(url, { method: 'POST', signal, ...request } as RequestInit);
        if (!response.ok) throw new Error(`${url} answers ${response.status}`);
        const answer = await response.text();
        if (useFormData) report(100);
        // Progress and answer share one event: a number is a percentage or -1 for failure, a text
        // is the server's answer.
        caller.push('uploadGcode', answer || '{}');
      };
      send().catch((error) => {
        console.warn(`[phone] upload failed: ${error.message}`);
        caller.push('uploadGcode', -1);
      });
      return true;
    },
    cancelUploadGcode: () => {
      upload?.abort();
      return true;
    },
  };
}
