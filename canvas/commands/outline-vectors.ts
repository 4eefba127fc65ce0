/*
 * Packs displays into plain data from which outlines can be computed. An offset of exactly 0
 * yields one entry per display, in the order given. Any other offset yields two flat lists of
 * points, split by whether the display is closed.
 */
import type { Container } from 'pixi.js';
import type { Display } from '../displays/display';
import type { PathRecord } from '../displays/path-display';
import type { Point } from '../geometry/types';
import { DisplayType } from '../vocab/display-types';

type PointLists = Point[][];

/** What the outline worker needs to make a path text. */
export type VectorDisplay =
  | Pick<PathRecord, 'type' | 'dPath' | 'pivot' | 'scale' | 'angle' | 'skew' | 'x' | 'y'>
  | { type: string; realPointList: PointLists };

export interface OutlineVectorData {
  vectorDisplays?: VectorDisplay[];
  closePathPointsList?: PointLists;
  openPathPointsList?: PointLists;
}

type Outlined = Display & { getRealPoints?(container: Container): PointLists };

/** The data of vector displays for outlines that are computed elsewhere: whole displays for offset 0, else points. */
export function getOutlineVectorData(
  displays: readonly Outlined[],
  offset: number,
  container: Container,
): OutlineVectorData {
  // A display without getRealPoints contributes an empty list instead of failing.
  const pointsOf = (display: Outlined) => display.getRealPoints?.(container) ?? [];
  if (offset === 0) {
    const vectorDisplays = displays.map((display): VectorDisplay => {
      if (display.type !== DisplayType.PATH) return { type: display.type, realPointList: pointsOf(display) };
      const record = display.toJSON(container) as PathRecord;
      // A path travels as text and transform; its x and y are filled from the record's offsetX and
      // offsetY.
      const { type, dPath, pivot, scale, angle, skew, offsetX: x, offsetY: y } = record;
      return { type, dPath, pivot, scale, angle, skew, x, y };
    });
    return { vectorDisplays };
  }
  // flatMap removes the borders between displays: one with two sub-paths adds two lists.
  return {
    closePathPointsList: displays.filter(({ isClosePath }) => isClosePath).flatMap(pointsOf),
    openPathPointsList: displays.filter(({ isClosePath }) => !isClosePath).flatMap(pointsOf),
  };
}
