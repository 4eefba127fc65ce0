let given = 0;

/** Unique on the page. Vue's `useId` begins anew, and repeats itself, in every tree mounted from code. */
export function newElementId(): string {
  given += 1;
  return `ovd-${given}`;
}
