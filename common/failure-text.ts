import { maskedJson } from './masked-json';

/** The text of a failure, for users and native screens. Extensions and machines may also fail with plain objects. */
export function failureText(failure: unknown): string {
  const { message } = (failure ?? {}) as { message?: unknown };
  return typeof message === 'string' && message ? message : failureRecord(failure);
}

/** A failure for the log, including error codes. Requests inside of it are masked, as they may contain credentials. */
export function failureRecord(failure: unknown): string {
  if (failure instanceof Error) return failure.message || failure.name;
  return typeof failure === 'string' ? failure : maskedJson(failure);
}
