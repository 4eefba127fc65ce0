import { createTaggedLogger } from '@/common/log';
import type { FillRule } from '../geometry/fill-rule';
import { setKitFillRule, toFillRule } from '../geometry/kit-paths';
import { parsePathString } from '../geometry/path-data';
import {
  computed,
  isPathKitReady,
  type KitCommand,
  kitPathFromCommands,
  PathVerb,
  withKitPaths,
} from '../kit/path-kit';
import { type Triangles, tessellateContours } from '../kit/tessellator';
import { fanTriangles } from './fan';
import { type Contour, CURVE_TOLERANCE, outlineOf } from './outline';

const log = createTaggedLogger('[display]');

export interface DrawnTriangles extends Triangles {
  /** Drawn without the path kit, which would do better: to be drawn again once it is there. */
  isMakeshift?: boolean;
}

const NO_TRIANGLES: Triangles = { elements: new Uint32Array(0), vertices: new Float32Array(0) };

export function fillTriangles(contours: Contour[], fillRule: FillRule): DrawnTriangles {
  const fan = contours.length === 1 && fanTriangles(contours[0]!);
  if (fan) return fan;
  const readable = contours.filter((contour) => !contour.some(Number.isNaN));
  if (readable.length === 0) return NO_TRIANGLES;
  return tessellateContours({ contours: readable, fillRule }) ?? simplifiedTriangles(readable, fillRule);
}

/** The tessellator fails at some outlines that cross themselves; without the crossings it doesn't. */
function simplifiedTriangles(contours: Contour[], fillRule: FillRule): DrawnTriangles {
  try {
    const simple = withKitPaths((keep) => {
      const path = keep(kitPathFromCommands(contours.flatMap(kitCommands)));
      setKitFillRule(path, fillRule);
      computed(path.simplify(), 'simplify');
      return { text: path.toSVGString(), fillRule: toFillRule(path) };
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
