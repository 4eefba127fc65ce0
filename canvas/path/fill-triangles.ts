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

function bunchTriangles(contours: Contour[], fillRule: FillRule): DrawnTriangles {
  const fan = contours.length === 1 && fanTriangles(contours[0]!);
  if (fan) return fan;
  return tessellateContours({ contours, fillRule }) ?? triedAgain(contours, fillRule);
}

/**
 * The tessellator fails for some outlines that touch or cross themselves, but hardly ever after tiny moves of their points.
 * The path kit comes last, as for a few of them it never ends, and the page hangs.
 */
function triedAgain(contours: Contour[], fillRule: FillRule): DrawnTriangles {
  const box = emptyBounds();
  for (const contour of contours) {
    for (let at = 0; at < contour.length; at += 2) addPointToBounds(box, contour[at]!, contour[at + 1]!);
  }
  const size = Math.max(box.maxX - box.minX, box.maxY - box.minY);
  // Moved lines cross their neighbours. Where these are too dense to be seen, this would take seconds.
  const clear = contours.map((contour) => withoutDensePoints(contour, 1e-4 * size));
  return (
    tessellateContours({ contours: shake(clear, 1e-6 * size), fillRule }) ??
    tessellateContours({ contours: shake(clear, 1e-7 * size), fillRule }) ??
    simplifiedTriangles(contours, fillRule)
  );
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
