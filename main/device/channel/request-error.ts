import { maskedJson } from '@/common/masked-json';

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

/** A failure as text for a log line; the records that errors carry may hold tokens. */
export function failureText(failure: unknown): string {
  return failure instanceof Error ? failure.message : maskedJson(failure);
}
