/** Closes a run with one plain line over everything: "42 passed, 0 failed". */
export function closingLine({ passed, failed, skipped }) {
  return `\n${passed} passed, ${failed} failed${skipped ? `, ${skipped} skipped` : ''}`;
}
