import type { OperationRecord } from '../core/operation-record';
import type { Display } from '../displays/display';

/** Which displays there are, and how they lie above each other. */
export type SceneOrder = Pick<OperationRecord, 'allIDs' | 'zOrderImage'>;

/**
 * Whether the displays are those of the record, in its order. Compares side by side: looking each of thousands up would
 * take several times as long as the walk itself.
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
 * Most actions neither add displays nor move them in the order: their records share the lists of the one before, so that
 * a long history of a large design stays small.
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
