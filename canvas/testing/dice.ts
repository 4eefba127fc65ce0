/** Returns a whole number below `sides`. */
export type Roll = (sides: number) => number;

/** Returns the same numbers in every run. */
export function createDice(seed: number): Roll {
  let state = seed;
  return (sides) => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * sides);
  };
}
