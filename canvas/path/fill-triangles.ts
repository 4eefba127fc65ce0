import { createTaggedLogger } from '@/common/log';
import type { FillRule } from '../geometry/fill-rule';
import { kitPathText } from '../geometry/kit-path-text';
import { setKitFillRule, toFillRule } from '../geometry/kit-paths';
import { parsePathString } from '../geometry/path-data';
import { addPointToBounds, emptyBounds } from '../geometry/rects';
import {
  computed,
  isPathKitReady,
  type KitCommand,
  kitPathFromCommands,
  PathVerb,
  withKitPaths,
} from '../kit/path-kit';
import { type Triangles, tessellateContours } from '../kit/tessellator';
import { bunchContours } from './bunches';
import { fanTriangles } from './fan';
import { type Contour, CURVE_TOLERANCE, outlineOf } from './outline';

const log = createTaggedLogger('[display]');

export interface DrawnTriangles extends Triangles {
  /** True if the fill was made without the path kit, and has to be drawn again when that is loaded. */
  isMakeshift?: boolean;
}

const NO_TRIANGLES: Triangles = { elements: new Uint32Array(0), vertices: new Float32Array(0) };

export function fillTriangles(contours: Contour[], fillRule: FillRule): DrawnTriangles {
  // Tried first, as most displays are a single simple shape.
  const fan = contours.length === 1 && fanTriangles(contours[0]!);
  if (fan) return fan;
  const readable = contours.filter((contour) => !contour.some(Number.isNaN));
  if (readable.length === 0) return NO_TRIANGLES;
  return joinTriangles(bunchContours(readable).map((bunch) => bunchTriangles(bunch, fillRule)));
}

function bunchTriangles(contours: Contour[], fillRule: FillRule, cuts = 0): DrawnTriangles {
  const fan = contours.length === 1 && fanTriangles(contours[0]!);
  if (fan) return fan;
  return tessellateContours({ contours, fillRule }) ?? triedAgain(contours, fillRule, cuts);
}

/** With more numbers, one of the places at which the tessellator fails would nearly always be left. */
const MANY_NUMBERS = 10_000;
const FEW_NUMBERS = 100;
const MOST_CUTS = 12;
const countNumbers = (contours: readonly Contour[]) => contours.reduce((sum, { length }) => sum + length, 0);

/**
 * The tessellator fails for some outlines that touch or cross themselves, but hardly ever after tiny moves of their points,
 * or for a small part of them. The path kit comes last, as for a few outlines it takes minutes or never ends, and the page
 * hangs.
 */
function triedAgain(contours: Contour[], fillRule: FillRule, cuts: number): DrawnTriangles {
  const box = emptyBounds();
  for (const contour of contours) {
    for (let at = 0; at < contour.length; at += 2) addPointToBounds(box, contour[at]!, contour[at + 1]!);
  }
  const [width, height] = [box.maxX - box.minX, box.maxY - box.minY];
  const count = countNumbers(contours);
  const moved =
    count > MANY_NUMBERS ? undefined : movedTriangles(contours, fillRule, Math.max(width, height));
  if (moved) return moved;
  if (count < FEW_NUMBERS || cuts === MOST_CUTS) return simplifiedTriangles(contours, fillRule);
  const [axis, middle] = width > height ? [0, box.minX + width / 2] : [1, box.minY + height / 2];
  const halves = [1, -1].map((side) =>
    contours.map((contour) => cutOff(contour, axis, side, middle)).filter(({ length }) => length > 0),
  );
  return joinTriangles(
    halves.map((half) => {
      const draw = countNumbers(half) > MANY_NUMBERS ? triedAgain : bunchTriangles;
      return draw(half, fillRule, cuts + 1);
    }),
  );
}

function movedTriangles(contours: Contour[], fillRule: FillRule, size: number): Triangles | undefined {
  // Moved lines cross their neighbours. Where these are too dense to be seen, this would take seconds.
  const clear = contours.map((contour) => withoutDensePoints(contour, 1e-4 * size));
  return (
    tessellateContours({ contours: shake(clear, 1e-6 * size), fillRule }) ??
    tessellateContours({ contours: shake(clear, 1e-7 * size), fillRule })
  );
}

/** What lies on one side of a level or upright line. Its edge runs along the line, so both fill rules fill the same area. */
function cutOff(contour: Contour, axis: number, side: number, line: number): Contour {
  const kept: Contour = [];
  let [fromX, fromY] = contour.slice(-2) as [number, number];
  for (let at = 0; at < contour.length; at += 2) {
    const [x, y] = [contour[at]!, contour[at + 1]!];
    const before = side * ((axis ? fromY : fromX) - line);
    const now = side * ((axis ? y : x) - line);
    const part = before / (before - now);
    if (before * now < 0) kept.push(fromX + part * (x - fromX), fromY + part * (y - fromY));
    if (now >= 0) kept.push(x, y);
    [fromX, fromY] = [x, y];
  }
  return kept;
}

function withoutDensePoints(contour: Contour, distance: number): Contour {
  const kept = contour.slice(0, 2);
  for (let at = 2; at < contour.length; at += 2) {
    const [x, y] = [contour[at]!, contour[at + 1]!];
    if (Math.hypot(x - kept.at(-2)!, y - kept.at(-1)!) >= distance) kept.push(x, y);
  }
  return kept;
}

function shake(contours: Contour[], distance: number): Contour[] {
  let count = 0;
  // The multiples of this number form no pattern.
  const next = () => ((++count * 0.618034) % 1) - 0.5;
  return contours.map((contour) => contour.map((number) => number + distance * next()));
}

function joinTriangles(parts: DrawnTriangles[]): DrawnTriangles {
  if (parts.length === 1) return parts[0]!;
  const count = (list: keyof Triangles) => parts.reduce((sum, part) => sum + part[list].length, 0);
  const elements = new Uint32Array(count('elements'));
  const vertices = new Float32Array(count('vertices'));
  let element = 0;
  let vertex = 0;
  for (const part of parts) {
    vertices.set(part.vertices, vertex);
    for (const corner of part.elements) elements[element++] = corner + vertex / 2;
    vertex += part.vertices.length;
  }
  return { elements, vertices, isMakeshift: parts.some(({ isMakeshift }) => isMakeshift) };
}

/** Removes the crossings of an outline first. */
function simplifiedTriangles(contours: Contour[], fillRule: FillRule): DrawnTriangles {
  try {
    const simple = withKitPaths((keep) => {
      const path = keep(kitPathFromCommands(contours.flatMap(kitCommands)));
      setKitFillRule(path, fillRule);
      computed(path.simplify(), 'simplify');
      return { text: kitPathText(path), fillRule: toFillRule(path) };
    });
    const outline = outlineOf(parsePathString(simple.text), CURVE_TOLERANCE);
    return tessellateContours({ contours: outline.contours, fillRule: simple.fillRule }) ?? NO_TRIANGLES;
  } catch (error) {
    log.warn('A fill is missing:', error);
    return { ...NO_TRIANGLES, isMakeshift: !isPathKitReady() };
  }
}

function kitCommands(contour: Contour): KitCommand[] {
  const commands: KitCommand[] = [];
  for (let at = 0; at < contour.length; at += 2) {
    commands.push([at === 0 ? PathVerb.moveTo : PathVerb.lineTo, contour[at]!, contour[at + 1]!]);
  }
  return [...commands, [PathVerb.closePath]];
}
