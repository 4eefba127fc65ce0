import { Bounds } from './bounds';
import type { Box, ElementGroup } from './types';

/**
 * Brings cuts ahead of those around them: what has been cut out falls or slips. Within a group the phone's kit sees to that,
 * but groups of the same layer and priority it takes as they come.
 */
export function cutInsideFirst(groups: readonly ElementGroup[]): ElementGroup[] {
  const insides = findInsides(groups);
  const begun = new Set<ElementGroup>();
  const ordered: ElementGroup[] = [];
  const add = (group: ElementGroup) => {
    if (begun.has(group)) return;
    begun.add(group);
    const inner = insides.get(group) ?? [];
    inner.sort((a, b) => a.index - b.index).forEach(add);
    ordered.push(group);
  };
  groups.forEach(add);
  return ordered;
}

/** Of each group of cuts, the others that lie within it. */
function findInsides(groups: readonly ElementGroup[]): Map<ElementGroup, ElementGroup[]> {
  const cuts = groups
    .filter(({ processingParams }) => processingParams.processingType === 'VECTOR_CUTTING')
    .map(describeCut)
    .sort((a, b) => a.left - b.left);
  const insides = new Map(cuts.map(({ group }) => [group, [] as ElementGroup[]]));
  for (const [at, cut] of cuts.entries()) {
    for (let next = at + 1; next < cuts.length; next++) {
      const other = cuts[next]!;
      if (other.left >= cut.right) break;
      // A further pass follows the one before, wherever its shapes lie.
      if (other.pass !== cut.pass || other.top >= cut.bottom || cut.top >= other.bottom) continue;
      const around = areaAround(cut.shapes, other.shapes);
      const within = areaAround(other.shapes, cut.shapes);
      if (around === within) continue;
      // Where each lies in the other, the largest piece comes last: one group may have a plate and a dot between its words.
      const [outer, inner] = around > within ? [cut, other] : [other, cut];
      insides.get(outer.group)!.push(inner.group);
    }
  }
  return insides;
}

function describeCut(group: ElementGroup) {
  const shapes = [...group.elementConfig].sort((a, b) => areaOf(a) - areaOf(b));
  return { group, shapes, pass: shapes[0]!.pass ?? 1, ...Bounds.around(shapes).rect };
}

/** Of the largest outer shape that has an inner one within it, else 0. Both begin with the smallest: there may be thousands. */
function areaAround(outer: readonly Box[], inner: readonly Box[]): number {
  const largest = outer.findLast((around) => {
    const area = areaOf(around);
    for (const shape of inner) {
      if (areaOf(shape) >= area) return false;
      // One and the same outline, cut twice, keeps its order.
      if (isWithin(shape, around) && !isWithin(around, shape)) return true;
    }
    return false;
  });
  return largest ? areaOf(largest) : 0;
}

const areaOf = ({ width, height }: Box) => width * height;

/** In mm. Slots and dividing lines end on the edge, or a hair beside it. */
const ON_EDGE = 0.01;

const isWithin = (inner: Box, outer: Box): boolean =>
  inner.x >= outer.x - ON_EDGE &&
  inner.y >= outer.y - ON_EDGE &&
  inner.x + inner.width <= outer.x + outer.width + ON_EDGE &&
  inner.y + inner.height <= outer.y + outer.height + ON_EDGE;
