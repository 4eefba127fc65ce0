/*
 * Grows the same 1,000 curved shapes by a fixed distance in two ways: the baseline calls the path
 * kit directly, the subject goes through the path object of `parsePathString`. Both read a path
 * string and write one.
 */
import { parsePathString } from '@/canvas/geometry/path-data';
import { loadPathGeometryKit, pathKit } from '@/canvas/kit/path-kit';
import type { Bench } from './measure';
import { curvedShapes } from './path-samples';

const OFFSET = 2;

export const bench: Bench = {
  title: '1,000 path offsets against the bare path kit',
  limit: 1.5,
  async prepare() {
    await loadPathGeometryKit();
    const kit = pathKit();
    const shapes = curvedShapes(1000, 300);
    return {
      baseline() {
        for (const shape of shapes) {
          const path = kit.FromSVGString(shape)!;
          const stroke = path.copy();
          // A stroke lies half on each side of the outline, so a width of 4 reaches 2 outwards,
          // and the union adds that band to the shape.
          stroke.stroke({ width: 2 * OFFSET, join: kit.StrokeJoin.ROUND });
          path.op(stroke, kit.PathOp.UNION);
          path.toSVGString();
          // Objects of the kit live in WebAssembly memory, which the garbage collector does not
          // free.
          path.delete();
          stroke.delete();
        }
      },
      subject() {
        for (const shape of shapes) parsePathString(shape).offsetPath(OFFSET, { join: 'round' }).toString();
      },
    };
  },
};
