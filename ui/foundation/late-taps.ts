/** Longer than between the taps of a hurried finger, and than it takes to see that a button has changed. */
const LATE_MS = 500;

/**
 * For buttons that say something else from one moment to the next: the second one of a double tap, and one that
 * came too late, mean what stood there before.
 */
export function watchLateTaps() {
  let last = Number.NEGATIVE_INFINITY;
  const renew = () => {
    last = performance.now();
  };
  return {
    /** The buttons say something else from now on. */
    renew,
    /** Whoever goes on tapping means the same with each tap. */
    isLate(): boolean {
      const isLate = performance.now() - last < LATE_MS;
      if (isLate) renew();
      return isLate;
    },
  };
}
