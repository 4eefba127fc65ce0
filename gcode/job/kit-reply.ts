/** Fails when the algorithm kit answered with an error code; an answer without a code is none. */
export function assertKitSuccess(reply: Record<string, unknown> | undefined, failure: string): void {
  const code = reply?.code;
  if (typeof code === 'number' && code !== 0) throw new Error(`${failure} (code ${code}).`);
}
