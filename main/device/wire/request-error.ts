/** How long a request waits for its reply, if its entry names no time. */
export const DEFAULT_TIMEOUT = 10_000;

export type RequestErrorCode = 'timeout' | 'disconnected';

/** A request that got no reply. */
export class RequestError extends Error {
  override readonly name = 'RequestError';

  constructor(
    readonly code: RequestErrorCode,
    message: string,
  ) {
    super(message);
  }
}

/** The `code` of a failed request: the device's own, or one of `RequestErrorCode`. */
export function failureCode(failure: unknown): unknown {
  return failure !== null && typeof failure === 'object' ? (failure as { code?: unknown }).code : undefined;
}
