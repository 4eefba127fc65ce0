/** The text of whatever a request failed with: extensions refuse with plain records. */
export function failureText(error: unknown): string {
  return String((error as { message?: unknown } | null | undefined)?.message || error);
}
