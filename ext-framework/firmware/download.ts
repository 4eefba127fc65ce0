import { md5 as createMd5 } from '@noble/hashes/legacy.js';
import { createAbortHandle } from '@/common/abort-handle';
import { toHex } from '@/common/bytes';
import { requestAddress } from '@/common/http-client';
import { startLimit } from '@/common/timing';

export interface DownloadGuardOptions {
  /** The caller's signal. */
  outerSignal?: AbortSignal;
  /** The longest time without progress. */
  stallMs?: number;
  absoluteMaxMs?: number;
}

export interface DownloadGuard {
  signal: AbortSignal;
  /** To be called whenever data have arrived. */
  onProgress(): void;
}

/** Aborts a download that makes no progress or takes too long, with an error that says so. */
export async function guardedFirmwareDownload<T>(
  run: (guard: DownloadGuard) => Promise<T>,
  { outerSignal, stallMs = 120_000, absoluteMaxMs = 3_600_000 }: DownloadGuardOptions = {},
): Promise<T> {
  const { signal, cancel } = createAbortHandle();
  let reason: Error | undefined;
  const endWith = (message: string) => () => {
    reason ??= new Error(message);
    cancel();
  };
  const onStall = endWith(`firmware download stalled: no progress in ${stallMs / 1000}s`);
  const onTimeout = endWith(`firmware download timeout: exceeded ${absoluteMaxMs / 60_000} mins`);
  let stopStall = startLimit(stallMs, onStall);
  const stopLimit = startLimit(absoluteMaxMs, onTimeout);
  if (outerSignal?.aborted) cancel();
  outerSignal?.addEventListener('abort', cancel);
  const onProgress = () => {
    stopStall();
    stopStall = startLimit(stallMs, onStall);
  };
  try {
    return await run({ signal, onProgress });
  } catch (error) {
    throw reason ?? error;
  } finally {
    stopStall();
    stopLimit();
    outerSignal?.removeEventListener('abort', cancel);
  }
}

/** The server doesn't have the file, or refuses it. */
export class DownloadRefusedError extends Error {
  override readonly name = 'DownloadRefusedError';

  constructor(readonly status: number) {
    super(`Request failed with status code ${status}`);
  }
}

export interface FirmwareDownloadOptions {
  /** Gets the number of bytes so far, and the whole size if the server tells it. */
  onProgress?: (loaded: number, total: number) => void;
  guard?: DownloadGuardOptions;
  /** Called for a file that is not the published one, as it must not be installed. By default this throws. */
  onWrongDigest?: (error: Error) => void;
}

/**
 * Downloads firmware, both for machines and for accessories. Without `md5`, only the size can show an incomplete file or the
 * sign-in page of a network.
 */
export function downloadFirmware(
  { url, md5, fileSize }: { url: string; md5?: string; fileSize?: number },
  { onProgress, guard, onWrongDigest = fail }: FirmwareDownloadOptions = {},
): Promise<Blob> {
  return guardedFirmwareDownload(async ({ signal, onProgress: onArrived }) => {
    // The time in the address avoids old copies from caches.
    const reply = await fetch(requestAddress({ url, params: { t: Date.now() } }), { signal });
    if (!reply.ok) throw new DownloadRefusedError(reply.status);
    const total = Number(reply.headers.get('content-length'));
    const digest = createMd5.create();
    const parts: Uint8Array<ArrayBuffer>[] = [];
    let loaded = 0;
    const reader = reply.body!.getReader();
    for (let part = await reader.read(); !part.done; part = await reader.read()) {
      parts.push(part.value);
      digest.update(part.value);
      loaded += part.value.length;
      onProgress?.(loaded, total);
      onArrived();
    }
    const got = toHex(digest.digest());
    if (md5 && got !== md5.trim().toLowerCase()) {
      onWrongDigest(new Error(`firmware download md5 mismatch: expect ${md5}, got ${got}`));
    }
    // The service may send the size as text.
    const size = Number(fileSize);
    if (!md5 && size && loaded !== size) {
      throw new Error(`firmware download size mismatch: expect ${size}, got ${loaded}`);
    }
    return new Blob(parts);
  }, guard);
}

function fail(error: Error): never {
  throw error;
}
