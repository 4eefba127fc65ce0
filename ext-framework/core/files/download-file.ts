/**
 * Fetches a picture and collects its body chunk by chunk, so that progress can be reported on the
 * way. The chunks then become a `File` whose type and extension come from the content type of the
 * reply.
 */
const TIMEOUT_MS = 60_000;

export interface DownloadOptions {
  url: string;
  /** In percent. Not called when the server doesn't tell the size. */
  onProgress?: (percent: number) => void;
}

/** Downloads a picture into a file named after its type. */
export async function generatorUrlToFile({ url, onProgress }: DownloadOptions): Promise<File> {
  // The signal stays in force while the body is read, so the limit covers the whole download and
  // not just the wait for the headers.
  const reply = await fetch(url, { signal: AbortSignal.timeout(TIMEOUT_MS) });
  if (!reply.ok) throw new Error(`Request failed with status code ${reply.status}`);
  const parts = await readParts(reply, onProgress);
  const mediaType = (reply.headers.get('content-type') ?? '').split(';')[0]!.trim();
  // Turns "image/svg+xml" into "image/svg", so the file ends in ".svg" and not in ".svg+xml".
  const type = mediaType.startsWith('image/svg') ? mediaType.replace(/\+xml$/, '') : mediaType;
  return new File(parts, `imageName.${type.split('/').at(-1)}`, { type });
}

async function readParts(
  reply: Response,
  onProgress: DownloadOptions['onProgress'],
): Promise<Uint8Array<ArrayBuffer>[]> {
  // A missing header gives `Number(null)`, which is 0, and progress is then not reported.
  const total = Number(reply.headers.get('content-length'));
  const parts: Uint8Array<ArrayBuffer>[] = [];
  let loaded = 0;
  const reader = reply.body!.getReader();
  for (let part = await reader.read(); !part.done; part = await reader.read()) {
    parts.push(part.value);
    loaded += part.value.length;
    if (total) onProgress?.(Math.round((loaded * 100) / total));
  }
  return parts;
}
