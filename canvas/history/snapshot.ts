import type { CanvasContext } from '../core/canvas-context';
import type { DisplaySnapshot, DisplaysSnapshot } from '../core/operation-record';
import type { Display } from '../displays/display';
import { matrixIn } from '../displays/transforms';
import type { Matrix } from '../geometry/types';

export function snapshotDisplays(
  { scene, view }: CanvasContext,
  displays: readonly Display[],
  options: { texture?: boolean } = { texture: true },
): DisplaysSnapshot {
  const curAttributes = new Map<string, DisplaySnapshot>();
  for (const display of displays) {
    const matrixByViewport = plainMatrix(matrixIn(display, view));
    curAttributes.set(display.id, Object.assign(scene.record(display, options), { matrixByViewport }));
  }
  return { curIDs: new Set(curAttributes.keys()), curAttributes };
}

const plainMatrix = ({ a, b, c, d, tx, ty }: Matrix): Matrix => ({ a, b, c, d, tx, ty });
