import { kitPathText } from '@/canvas/geometry/kit-path-text';
import { strokeKitPath } from '@/canvas/geometry/kit-strokes';
import { computed, loadPathGeometryKit, withKitPaths } from '@/canvas/kit/path-kit';

/** Moves outlines outwards by what the beam takes away; holes get smaller by it. */
export async function dilatePath(pathData: string, distance: number): Promise<string> {
  await loadPathGeometryKit();
  return withKitPaths((keep, { FromSVGString, FillType, PathOp, StrokeJoin }) => {
    const area = computed(keep(FromSVGString(pathData)), 'path from text');
    // The outlines of holes may run the same way round as the outer ones.
    area.setFillType(FillType.EVENODD);
    const rim = strokeKitPath(area, { width: 2 * Math.abs(distance), join: StrokeJoin.MITER }, keep);
    computed(area.op(rim, distance > 0 ? PathOp.UNION : PathOp.DIFFERENCE), 'dilation');
    return kitPathText(area);
  });
}
