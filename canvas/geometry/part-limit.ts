/** No phone can hold more. A number in a design from elsewhere, or one that is half typed, may ask for endlessly many. */
const MOST_PARTS = 100_000;

/** Belongs ahead of making them: the page would die of it, with all that isn't saved. */
export function assertHoldable(parts: number): void {
  if (parts > MOST_PARTS) throw new Error(`These are too many parts: ${parts}`);
}
