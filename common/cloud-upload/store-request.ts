/** A refusal of an object store. */
export class StoreError extends Error {
  override readonly name: string;

  constructor(
    /** The HTTP status. */
    readonly code: number,
    { name = 'StoreError', reason = code }: { name?: string; reason?: string | number } = {},
    readonly requestId?: string | null,
    /** The store's own time. Only set if the request was refused because its time differed too much. */
    readonly storeTime?: Date,
  ) {
    super(`upload error status ${reason}`);
    this.name = name;
  }
}

/** Sends a request. Fails unless the store reports success. */
export async function askStore(address: string | URL, request: RequestInit): Promise<Response> {
  const reply = await fetch(address, request);
  if (reply.ok) return reply;
  const body = await reply.text();
  const [, name] = /<Code>(.*?)<\/Code>/.exec(body) ?? [];
  const [, time] = /<ServerTime>(.*?)<\/ServerTime>/.exec(body) ?? [];
  const reason = reply.headers.get('x-ms-error-code') ?? undefined;
  const requestId = reply.headers.get('x-amz-request-id') ?? reply.headers.get('x-oss-request-id');
  throw new StoreError(reply.status, { name, reason }, requestId, time ? new Date(time) : undefined);
}

export async function readStoredSize(
  address: string | URL,
  request?: RequestInit,
): Promise<number | undefined> {
  const { headers } = await askStore(address, { ...request, method: 'HEAD' });
  const size = Number.parseInt(headers.get('content-length') ?? '', 10);
  return Number.isNaN(size) ? undefined : size;
}

export interface FilePart {
  /** Counted from 1. */
  number: number;
  content: Blob;
  /** The percentage of the whole file that is uploaded after this part. */
  percent: number;
}

export function splitFile(file: Blob, partSize: number): FilePart[] {
  const count = Math.ceil(file.size / partSize);
  return Array.from({ length: count }, (_, at) => ({
    number: at + 1,
    content: file.slice(at * partSize, (at + 1) * partSize),
    percent: Math.floor(((at + 1) / count) * 100),
  }));
}
