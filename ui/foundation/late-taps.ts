/** Longer than between the taps of a hurried finger, and than it takes to see that a button has changed. */
export const LATE_MS = 500;

export const tapClock = { now: () => performance.now() };

/**
 * For buttons that say something else from one moment to the next: the second one of a double tap, and one that
 * came too late, mean what stood there before.
 */
export function watchLateTaps() {
  let last = Number.NEGATIVE_INFINITY;
  const renew = () => {
    last = tapClock.now();
  };
  return {
    /** The buttons say something else from now on. */
    renew,
    /** Whoever goes on tapping means the same with each tap. */
    isLate(): boolean {
      const isLate = tapClock.now() - last < LATE_MS;
      if (isLate) renew();
      return isLate;
    },
  };
}
