import type { OperationRecord } from '../core/operation-record';
import type { Display } from '../displays/display';

/** Which displays there are, and in which order. */
export type SceneOrder = Pick<OperationRecord, 'allIDs' | 'zOrderImage'>;

/**
 * Whether the displays and their order are the same as in the record. Both lists are compared side by side, as looking up
 * thousands of displays would take several times as long.
 */
export function isSameOrder(displays: readonly Display[], { allIDs, zOrderImage }: SceneOrder): boolean {
  if (zOrderImage.size !== displays.length || allIDs.size !== displays.length) return false;
  let at = 0;
  for (const [id, zOrder] of zOrderImage) {
    const display = displays[at++]!;
    if (display.id !== id || display.zOrder !== zOrder) return false;
  }
  return true;
}

/**
 * The ids and the order of the displays. Most steps don't change them, so their records share the lists of the step before.
 * This keeps a long history of a large design small.
 */
export function captureOrder(
  displays: readonly Display[],
  curIDs: readonly string[],
  last: SceneOrder | undefined,
): SceneOrder {
  if (last && isSameOrder(displays, last) && curIDs.every((id) => last.allIDs.has(id))) return last;
  const zOrderImage = new Map(displays.map(({ id, zOrder }) => [id, zOrder]));
  return { allIDs: new Set([...zOrderImage.keys(), ...curIDs]), zOrderImage };
}
