/*
 * Unites 300 curved shapes in two ways. The baseline adds them one after another to a growing path
 * of the path kit, while the subject gives all of them to `boolOp` in a single call.
 */
import { BoolOp, boolOp } from '@/canvas/geometry/bool-op';
import { loadPathGeometryKit, pathKit } from '@/canvas/kit/path-kit';
import type { Bench } from './measure';
import { curvedShapes } from './path-samples';

export const bench: Bench = {
  title: 'the union of 300 curved shapes against the bare path kit',
  limit: 0.19,
  async prepare() {
    await loadPathGeometryKit();
    // The kit has to be loaded before it is asked for.
    const kit = pathKit();
    const shapes = curvedShapes(300, 150);
    return {
      baseline() {
        const union = kit.NewPath();
        for (const shape of shapes) {
          const path = kit.FromSVGString(shape)!;
          union.op(path, kit.PathOp.UNION);
          path.delete();
        }
        union.toSVGString();
        union.delete();
      },
      // Each shape becomes an operand of its own, a list with one path string.
      subject: () => boolOp({ op: BoolOp.UNION, pathInfos: shapes.map((shape) => [shape]) }),
    };
  },
};
