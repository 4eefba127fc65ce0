import {
  type AnchorData,
  type AnchorList,
  type AnchorLists,
  type NodeLog,
  nodeLogs,
  toAnchorLists,
  toContour,
} from '../../geometry/anchors';
import { PathContours } from '../../geometry/path-contours';
import { parsePathString } from '../../geometry/path-data';
import { pointsRect } from '../../geometry/rects';
import { pathTextOf } from './edited-display';

/** The diagonal that is used for a path without any size, in millimetres. */
const NO_DIAGONAL = Math.hypot(50, 50);

/** The data with which hosts simplify a path. They return it with fewer anchors. */
export interface EditorPathInfo {
  path: string;
  curPointCount: number;
  curNodes: Record<string, NodeLog>;
  diagonal: number;
  points: (readonly AnchorData[])[];
}

export type EditorPath = Partial<Pick<EditorPathInfo, 'path' | 'points'>>;

export const countAnchors = (lists: AnchorLists) =>
  lists.reduce((sum, { anchors }) => sum + anchors.length, 0);

export function readPathInfo(lists: AnchorLists): EditorPathInfo {
  const curPointCount = countAnchors(lists);
  const places = lists.flatMap(({ anchors }) => anchors.map(({ position }) => position));
  const { width, height } = pointsRect(places);
  return {
    path: pathTextOf(lists),
    curPointCount,
    curNodes: nodeLogs(lists),
    diagonal: curPointCount > 0 ? Math.hypot(width, height) || NO_DIAGONAL : NO_DIAGONAL,
    points: lists.map(toContour),
  };
}

/** Simplifying may reduce a contour to a dot. */
const isDot = ({ anchors }: AnchorList) => anchors.length === 1 && !anchors[0]!.controlPoints;

/** If there is a path text, the points are ignored. */
export function readEditorPath({ path, points = [] }: EditorPath, newId: () => string): AnchorLists {
  if (!path) return toAnchorLists(points, newId);
  const contours = new PathContours().fromPathData(parsePathString(path)).getPoints();
  return toAnchorLists(contours, newId).filter((list) => !isDot(list));
}
