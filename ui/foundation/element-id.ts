let given = 0;

/**
 * An id that is unique on the page. Vue's `useId` starts again for every tree that is mounted from code, so its ids would
 * repeat.
 */
export function newElementId(): string {
  given += 1;
  return `ovd-${given}`;
}
