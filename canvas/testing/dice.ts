/** A number below the sides. */
export type Roll = (sides: number) => number;

/** The same numbers at every run. */
export function createDice(seed: number): Roll {
  let state = seed;
  return (sides) => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * sides);
  };
}
