import { maskedJson } from './masked-json';

/** What a failure says, for users and native screens: extensions and machines also refuse with plain records. */
export function failureText(failure: unknown): string {
  const { message } = (failure ?? {}) as { message?: unknown };
  return typeof message === 'string' && message ? message : failureRecord(failure);
}

/** A failure for the log, with the codes of a refusal. The requests that some carry may hold credentials. */
export function failureRecord(failure: unknown): string {
  if (failure instanceof Error) return failure.message || failure.name;
  return typeof failure === 'string' ? failure : maskedJson(failure);
}
