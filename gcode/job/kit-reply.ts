import { isRecord } from '@/common/records';

/** Fails when the algorithm kit answered with an error code or not at all; a record without a code is a success. */
export function assertKitSuccess(reply: unknown, failure: string): void {
  if (!isRecord(reply)) throw new Error(`${failure}.`);
  const code = reply.code ?? 0;
  // Some phones send the code as text.
  if (Number(code) !== 0) throw new Error(`${failure} (code ${code}).`);
}
