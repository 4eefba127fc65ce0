import { groupNestedAreas } from './nested-areas';
import { commandEndPoint, type PathCommand } from './path-command';
import { PathData, parsePathString } from './path-data';

/** The same line in the opposite direction. */
export function reverseContour(contour: readonly PathCommand[]): PathCommand[] {
  const isClosed = contour.at(-1)?.type === 'Z';
  const commands = isClosed ? contour.slice(0, -1) : contour;
  const end = commandEndPoint(commands.at(-1)!)!;
  const reversed: PathCommand[] = [{ type: 'M', values: [end.x, end.y] }];
  for (let at = commands.length - 1; at > 0; at--) {
    const { type, values } = commands[at]!;
    const before = commandEndPoint(commands[at - 1]!)!;
    if (type === 'A') {
      const [rx, ry, rotation, large, sweep] = values as [number, number, number, number, number];
      reversed.push({ type, values: [rx, ry, rotation, large, 1 - sweep, before.x, before.y] });
      continue;
    }
    const handles: number[] = [];
    for (let index = values.length - 4; index >= 0; index -= 2)
      handles.push(values[index]!, values[index + 1]!);
    reversed.push({ type, values: [...handles, before.x, before.y] });
  }
  return isClosed ? [...reversed, { type: 'Z', values: [] }] : reversed;
}

/**
 * Turns holes in the opposite direction to the area around them, so that both fill rules leave them open. Only for contours
 * that don't cross.
 */
export function windHoles(text: string): string {
  const contours = [...parsePathString(text).iterateContoursAsPathData()];
  if (contours.length < 2) return text;
  const wound = contours.map(({ commands }) => commands);
  for (const [area, ...holes] of groupNestedAreas(contours)) {
    const direction = directionOf(contours[area!]!);
    for (const hole of holes) {
      if (directionOf(contours[hole]!) === direction) wound[hole] = reverseContour(wound[hole]!);
    }
    // An area inside of a hole gets the same direction as the outer area.
    if (direction < 0) for (const at of [area!, ...holes]) wound[at] = reverseContour(wound[at]!);
  }
  return PathData.fromCommands(wound.flat()).toString();
}

/**
 * Turns the path in the same direction as `windHoles` turns areas. If overlapping areas with opposite directions were joined
 * to one path, it would have a hole there.
 */
export function windForward(path: PathData): PathData {
  const contours = [...path.iterateContoursAsPathData()];
  if (contours.reduce((sum, contour) => sum + doubledArea(contour), 0) >= 0) return path;
  return PathData.fromCommands(contours.flatMap(({ commands }) => reverseContour(commands)));
}

const directionOf = (contour: PathData) => Math.sign(doubledArea(contour));

function doubledArea(contour: PathData): number {
  const points = contour.getPoints({ minSegments: 4, maxSegments: 16 });
  let doubled = 0;
  for (let at = 0; at < points.length; at += 2) {
    const next = (at + 2) % points.length;
    doubled += points[at]! * points[next + 1]! - points[next]! * points[at + 1]!;
  }
  return doubled;
}
