import type { CanvasDeviceData, CanvasElement } from '@/gcode/job/types';
import type { PlacedMove } from '@/sim/machines/workpiece';
import type { Seen, Triangle } from './edited-canvas';
import { boxAround, type Point, pointsOn, type Stroke, StrokeMap } from './plane';

/** In mm/s. The speed shows whether something was burnt as a line or as an area. */
const SPEEDS = { line: 20, area: 40 };
/** The density of the lines with which an area is burnt. */
const DENSITY = 50;
const GAP = 10 / DENSITY;
/** In mm. */
const LINE_TOLERANCE = 0.15;
const PROBES = 1000;

/** Lines are burnt as lines, filled shapes as areas. */
export function settingsFor(displays: readonly CanvasElement[]): CanvasDeviceData {
  const processed = displays.map(({ id, isFill }) => {
    const processingType = isFill ? 'FILL_VECTOR_ENGRAVING' : 'VECTOR_ENGRAVING';
    const speed = isFill ? SPEEDS.area : SPEEDS.line;
    const customize = { power: 50, repeat: 1, processingLightSource: 'blue', density: DENSITY, speed };
    const data = { [processingType]: { materialType: 'customize', parameter: { customize } } };
    return [id, { processingType, processIgnore: false, data }] as const;
  });
  const mode = 'LASER_PLANE';
  return { mode, data: { [mode]: { pathPlanning: 'auto' } }, displays: new Map(processed) };
}

const at = ([x, y]: Point) => `${x.toFixed(2)}, ${y.toFixed(2)}`;

/** Describes where the laser has burnt something other than the screen shows. */
export function differencesFromScreen({ lines, areas }: Seen, burnt: readonly PlacedMove[]): string[] {
  const burntAt = (speed: number): Stroke[] =>
    burnt
      .filter(({ power, feed }) => power && feed === speed * 60)
      .map(({ start: from, end: to }) => ({ from, to }));
  const [burntLines, rows] = [burntAt(SPEEDS.line), burntAt(SPEEDS.area)];
  const [shown, made, engraved] = [lines, burntLines, rows].map((strokes) => new StrokeMap(strokes));
  const along = (strokes: readonly Stroke[]) => strokes.flatMap((stroke) => pointsOn(stroke, 1));
  // A filled line is shown as a line, but engraved like an area.
  const missing = along(lines).find(
    (point) => !made!.near(point, LINE_TOLERANCE).length && !engraved!.near(point, 3 * GAP).length,
  );
  if (missing) return [`no line is burnt at ${at(missing)}`];
  const stray = along(burntLines).find((point) => !shown!.near(point, LINE_TOLERANCE).length);
  if (stray) return [`a line is burnt at ${at(stray)}, where there is none`];

  const isFilled = areaTest(areas);
  const wrong = probesIn([...areas.flat(), ...rows.flatMap(({ from, to }) => [from, to])]).find((point) => {
    const isMeant = isFilled(point);
    const isAtEdge = around(point, 2 * GAP).some((other) => isFilled(other) !== isMeant);
    if (isAtEdge || (!isMeant && shown!.near(point, 3 * GAP).length)) return false;
    return engraved!.near(point, 0.75 * GAP).length > 0 !== isMeant;
  });
  return wrong ? [`${isFilled(wrong) ? 'nothing' : 'something'} is engraved at ${at(wrong)}`] : [];
}

function probesIn(points: readonly Point[]): Point[] {
  const { left, top, right, bottom } = boxAround(points);
  // The multiples of these two numbers form no pattern, so the points fill the box evenly.
  return Array.from({ length: points.length && PROBES }, (_, probe) => [
    left + ((probe * 0.754878) % 1) * (right - left),
    top + ((probe * 0.56984) % 1) * (bottom - top),
  ]);
}

const around = ([x, y]: Point, reach: number): Point[] =>
  Array.from({ length: 64 }, (_, step) => {
    const [angle, distance] = [(step / 32) * Math.PI, (reach * (1 + (step % 4))) / 4];
    return [x + distance * Math.cos(angle), y + distance * Math.sin(angle)];
  });

function areaTest(areas: readonly Triangle[]): (point: Point) => boolean {
  const boxed = areas.map((corners) => ({ corners, box: boxAround(corners) }));
  const side = ([fromX, fromY]: Point, [toX, toY]: Point, [x, y]: Point) =>
    Math.sign((toX - fromX) * (y - fromY) - (toY - fromY) * (x - fromX));
  return (point) =>
    boxed.some(({ corners: [a, b, c], box }) => {
      const [x, y] = point;
      if (x < box.left || x > box.right || y < box.top || y > box.bottom) return false;
      const sides = [side(a, b, point), side(b, c, point), side(c, a, point)];
      return !(sides.includes(1) && sides.includes(-1)) && sides.some(Boolean);
    });
}
