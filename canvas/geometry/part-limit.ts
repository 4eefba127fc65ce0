/** More parts than a phone can hold. A half-typed number, or one in a design from a stranger, may ask for millions. */
const MOST_PARTS = 100_000;

/** To be called before making parts: too many would crash the page, and unsaved work would be lost. */
export function assertHoldable(parts: number): void {
  if (parts > MOST_PARTS) throw new Error(`These are too many parts: ${parts}`);
}
