/*
 * Turns displays into JSON records keyed by id, each with its matrix relative to a given
 * container. The history variant adds the ids of the interactive displays in the containers, so a
 * record tells what was there from what was captured.
 */
import type { Container } from 'pixi.js';
import { collectDisplays, isInteractive } from '../core/display-queries';
import type { DisplaySnapshot, DisplaysSnapshot } from '../core/operation-record';
import type { Display } from '../displays/display';
import { matrixIn } from '../displays/transforms';
import type { Matrix } from '../geometry/types';
import type { DisplayJSON } from '../vocab/display-json';

interface SnapshotOptions {
  texture?: boolean;
}

type Recordable = Display & { toJSON(container: Container, options?: SnapshotOptions): DisplayJSON };

/**
 * The default applies only if the options are undefined: an object without texture reaches toJSON
 * as it is.
 */
export function snapshotDisplays(
  displays: readonly Display[],
  relativeTo: Container,
  options: SnapshotOptions = { texture: true },
): DisplaysSnapshot {
  const curAttributes = new Map<string, DisplaySnapshot>();
  for (const display of displays as readonly Recordable[]) {
    const matrixByViewport = plainMatrix(matrixIn(display, relativeTo));
    curAttributes.set(display.id, Object.assign(display.toJSON(relativeTo, options), { matrixByViewport }));
  }
  return { curIDs: new Set(curAttributes.keys()), curAttributes };
}

/** A snapshot of the displays, with the ids of all displays in the containers. */
export function snapshotForHistory(
  displays: readonly Display[],
  containers: readonly Container[],
  relativeTo: Container,
  options?: SnapshotOptions,
): DisplaysSnapshot & { allIDs: Set<string> } {
  const snapshot = snapshotDisplays(displays, relativeTo, options);
  const there = containers.flatMap((container) => collectDisplays(container, isInteractive));
  // Captured displays count as present even if the containers don't hold them.
  return { allIDs: new Set([...there.map(({ id }) => id), ...snapshot.curIDs]), ...snapshot };
}

/**
 * Copies the six numbers, so the record doesn't change with the matrix it came from.
 */
const plainMatrix = ({ a, b, c, d, tx, ty }: Matrix): Matrix => ({ a, b, c, d, tx, ty });
