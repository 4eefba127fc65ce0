/*
 * Makes round holes and rings, and attaches holes for hanging to the top of a shape.
 * generateVectorTopHoles finds an anchor on the left and on the right of the first display's
 * outline, makeTopHole places a disc or ring at each, and combine merges them with the welded
 * displays. Anchors have to be found before sortOut runs, because sortOut may take components
 * apart. Rings come from an XOR of two circles, one inside the other.
 */
import { isRecord } from '@/common/records';
import { anchorsInTopBand, anchorsOnRays, type TopAnchors } from '../../../components/top-anchors';
import { BoolOp } from '../../../geometry/bool-op';
import type { PathData } from '../../../geometry/path-data';
import type { Bounds, Point } from '../../../geometry/types';
import type { Display } from '../../display';
import { combinePoints } from '../../real-points';
import { componentLog, trace } from '../component-log';
import { makeDisplay, rectOfDisplays, transformBy } from '../frame';
import { operation, readParams } from '../operation';
import { combine } from './bool';

/**
 * The default distance between the outer and the inner circle of a ring.
 */
const RING_WIDTH = 1.5;
const OVERLAP = 0.5;

/** Makes one hole or ring. Missing parameters are taken from the first display. */
export const hole = operation(
  { holeRadius: 6, x: 0, y: 0, double: false, doubleOffset: RING_WIDTH, show: true },
  (input, { holeRadius, x, y, double, doubleOffset, show }) => {
    if (!show) return [];
    const [reference] = input;
    // Despite its name, holeRadius is used as the circle's full width. A 0 takes the width of the
    // first display, just as a 0 for x or y takes that display's position.
    const size = holeRadius || (reference ? rectOfDisplays([reference]).width : 0);
    const place = { x: x || (reference?.x ?? 0), y: y || (reference?.y ?? 0) };
    const outer = circle(place, size, reference?.isFill);
    return double ? combine([...outer, ...inset(place, size, doubleOffset)], BoolOp.XOR) : outer;
  },
);

const circle = ({ x, y }: Point, size: number, isFill = false) =>
  makeDisplay('CIRCLE', { x, y, width: size, height: size, scale: { x: 1, y: 1 }, isFill });

/**
 * Moves the corner inwards and shrinks the size on both sides, so the circles share their centre.
 * A size of 6 inset by 1.5 gives a circle of 3.
 */
const inset = ({ x, y }: Point, size: number, by: number) => circle({ x: x + by, y: y + by }, size - 2 * by);

interface HoleSettings {
  /** The hole's diameter. */
  holeRadius: number;
  show: boolean;
  /** Makes a ring instead of a disc. */
  doubleHole: boolean;
  doubleHoleOffset: number;
  /** How far the hole reaches into the shape, and how far it is moved outwards. */
  holeIntersectOffset: number;
}

const HOLE: HoleSettings = {
  holeRadius: 6,
  show: true,
  doubleHole: true,
  doubleHoleOffset: RING_WIDTH,
  holeIntersectOffset: OVERLAP,
};

/** If a record is given, `show` is off by default. Only without a record the hole is shown by default. */
function holeSettings(given: unknown): HoleSettings {
  // This returns the shared constant itself, so callers must only read the settings.
  if (!isRecord(given)) return HOLE;
  const settings = readParams(given, { ...HOLE, show: false });
  // An inset of 0 would make both circles equal, and their XOR would leave nothing. It is replaced
  // by the default width.
  return { ...settings, doubleHoleOffset: settings.doubleHoleOffset || RING_WIDTH };
}

/** Makes a hole above the anchor, which overlaps the shape below. */
export function makeTopHole(anchor: Point, settings: HoleSettings & { side: 'left' | 'right' }): Display[] {
  const {
    holeRadius: size,
    show,
    doubleHole,
    doubleHoleOffset,
    holeIntersectOffset: overlap,
    side,
  } = settings;
  if (!show) return [];
  const outwards = side === 'left' ? -overlap : overlap;
  // For the anchor (20, 10) on the left, size 6 and overlap 0.5, the corner is (16.5, 4.5). The
  // hole then ends at y 10.5, half a unit below the anchor, and touches the shape for the later
  // union.
  const corner = { x: anchor.x - size / 2 + outwards, y: anchor.y - size + overlap };
  const inner = doubleHole ? inset(corner, size, doubleHoleOffset) : [];
  return combine([...circle(corner, size), ...inner], BoolOp.XOR);
}

/**
 * The method is optional because not every display can give its outline. Both anchor functions
 * throw without it.
 */
type Shape = Display & { componentToPath?(): PathData };

/**
 * Looks for the anchors among the outline points in a band at the top of the bounds. The band is
 * the smallest of the offset, both ring insets and half of both hole sizes, so it stays small
 * compared with the holes. With the defaults this is min(1, 1.5, 1.5, 3, 3) = 1.
 */
export function calculateTextTopAnchorPosition(
  display: Shape,
  {
    bounds,
    pointCalculateOffset,
    getPointPosition,
    leftHoleParams: left,
    rightHoleParams: right,
  }: {
    bounds: Bounds;
    pointCalculateOffset: number;
    getPointPosition: string;
    leftHoleParams: Pick<HoleSettings, 'holeRadius' | 'doubleHoleOffset'>;
    rightHoleParams: Pick<HoleSettings, 'holeRadius' | 'doubleHoleOffset'>;
  },
): TopAnchors {
  if (!display.componentToPath) throw new Error('firstDisplay对象不支持componentToPath方法');
  const anchors = anchorsInTopBand(combinePoints(display.componentToPath().getPoints()), {
    bounds,
    band: Math.min(
      pointCalculateOffset,
      left.doubleHoleOffset,
      right.doubleHoleOffset,
      left.holeRadius / 2,
      right.holeRadius / 2,
    ),
    position: getPointPosition,
  });
  trace('[calculateTextTopAnchorPosition]', anchors);
  return anchors;
}

/**
 * Looks for the anchors with rays at the given angle instead of a band. An outline of fewer than
 * two points is only logged and gives no anchors, so no holes are made, whereas a display without
 * an outline method throws.
 */
export function raycastTopAnchors(
  display: Shape,
  { bounds, raycastAngle = 45 }: { bounds: Bounds; raycastAngle?: number },
): TopAnchors {
  if (!display.componentToPath) throw new Error('display对象不支持componentToPath方法');
  const points = combinePoints(display.componentToPath().getPoints());
  if (points.length < 2) {
    componentLog.error('路径点不足，无法进行计算');
    return {};
  }
  const anchors = anchorsOnRays(points, bounds, raycastAngle);
  trace('[raycast]', anchors);
  return anchors;
}

type Component = Display & { isTemplateItem(display: Display): boolean };
/**
 * Components are recognised by their method and not by their class.
 */
const isComponent = (display: Display): display is Component => 'isTemplateItem' in display;

/** Adds holes for hanging at the top left and top right of a shape, and unites them with it. */
export const generateVectorTopHoles = operation(
  {
    leftHoleParams: undefined as unknown,
    rightHoleParams: undefined as unknown,
    generateType: 'dichotomy',
    dichotomyParams: {} as unknown,
    raycastParams: {} as unknown,
    isUnion: true,
  },
  (input, { generateType, isUnion, ...params }) => {
    // The bounds cover the whole input, while the outline is read from the first display only.
    const { x, y, width, height } = rectOfDisplays(input);
    const [shape] = input;
    if (!shape || width === 0 || height === 0) return input;
    const bounds = { minX: x, minY: y, maxX: x + width, maxY: y + height };
    const leftHoleParams = holeSettings(params.leftHoleParams);
    const rightHoleParams = holeSettings(params.rightHoleParams);
    // With any other generateType the anchors stay empty. No holes are made then, but the displays
    // are still sorted and, with isUnion, merged.
    let anchors: TopAnchors = {};
    if (generateType === 'dichotomy') {
      const defaults = { pointCalculateOffset: 1, getPointPosition: 'side' };
      const options = readParams(recordOr(params.dichotomyParams), defaults);
      anchors = calculateTextTopAnchorPosition(shape, {
        ...options,
        bounds,
        leftHoleParams,
        rightHoleParams,
      });
    } else if (generateType === 'raycast') {
      const options = readParams(recordOr(params.raycastParams), { raycastAngle: 45 });
      anchors = raycastTopAnchors(shape, { ...options, bounds });
    }
    const { leftMinYPoint: left, rightMinYPoint: right } = anchors;
    // Either anchor may be missing, and that side then gets no hole.
    const holes = [
      ...(left ? makeTopHole(left, { ...leftHoleParams, side: 'left' }) : []),
      ...(right ? makeTopHole(right, { ...rightHoleParams, side: 'right' }) : []),
    ];
    const { kept, welded } = sortOut(input);
    const shapes = [...welded, ...holes];
    // Kept displays come first and are never part of the union. Without isUnion, the welded
    // displays and the holes stay separate.
    return [...kept, ...(isUnion ? combine(shapes, BoolOp.UNION) : shapes)];
  },
);

/**
 * An empty record makes readParams use its defaults for all options.
 */
const recordOr = (value: unknown) => (isRecord(value) ? value : {});

/** Displays of the template stay as they are, also those inside of components. What a component has made is merged. */
function sortOut(input: Display[]): { kept: Display[]; welded: Display[] } {
  const kept: Display[] = [];
  const welded: Display[] = [];
  for (const display of input) {
    if (!isComponent(display)) {
      kept.push(display);
      continue;
    }
    // One child from outside the template is enough to weld the whole component. If all children
    // belong to the template, they are kept one by one and the component itself is dropped.
    // Displays that are no components are kept whole.
    const own = display.displays.filter((child) => display.isTemplateItem(child));
    if (own.length < display.displays.length) {
      welded.push(display);
      continue;
    }
    // Children are placed relative to their component. Once they are taken out, its matrix must be
    // applied to them, or they would jump to another place.
    display.updateLocalTransform();
    // The filtered list is separate from the component's own, so removing children doesn't disturb
    // the loop.
    for (const child of own) {
      child.removeFromParent();
      transformBy(child, display.localTransform);
      kept.push(child);
    }
  }
  return { kept, welded };
}
