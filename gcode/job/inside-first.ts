import { numbersIn } from './bare-lines';
import { Bounds, boxOfRect } from './bounds';
import type { Box, CanvasElement, ElementGroup } from './types';

/**
 * Puts the cuts inside a piece before its outline, as a piece that was cut out falls or slips. Within a group the phone's
 * kit takes care of that, but groups of the same layer and priority are cut in the given order.
 */
export function cutInsideFirst(groups: readonly ElementGroup[]): ElementGroup[] {
  const ordered: Cut[] = [];
  for (const cut of groups.map(describeCut)) {
    const place = ordered.findIndex((earlier) => belongsBefore(earlier, cut));
    ordered.splice(place < 0 ? ordered.length : place, 0, cut);
  }
  return ordered.map(({ group }) => group);
}

type Cut = ReturnType<typeof describeCut>;

function describeCut(group: ElementGroup) {
  const shapes = group.elementConfig.map(describeShape).sort((a, b) => a.area - b.area);
  const isCut = group.processingParams.processingType === 'VECTOR_CUTTING';
  return {
    group,
    shapes,
    isCut,
    pass: group.elementConfig[0]!.pass ?? 1,
    box: boxOfRect(Bounds.around(shapes).rect),
  };
}

type Shape = ReturnType<typeof describeShape>;

function describeShape(element: CanvasElement) {
  const { x, y, width, height } = element;
  // An open line cuts nothing out, however long it is.
  return { x, y, width, height, area: isOpenLine(element) ? 0 : width * height };
}

/** Polylines are marked as open even if they end at their start, and in a path with several lines some may be closed. */
function isOpenLine({ isClosePath, path = '' }: CanvasElement): boolean {
  if (isClosePath !== false || !/^M[LQC\s\d.,e+-]+$/.test(path)) return false;
  const numbers = numbersIn(path);
  return Math.hypot(numbers[0]! - numbers.at(-2)!, numbers[1]! - numbers.at(-1)!) > CLOSED_ENOUGH;
}

function belongsBefore(earlier: Cut, cut: Cut): boolean {
  // A further pass follows the one before, wherever its shapes lie.
  if (!earlier.isCut || !cut.isCut || earlier.pass !== cut.pass) return false;
  if (!reachesInto(cut.box, earlier.box)) return false;
  // If each of the two cuts pieces out around the other, the one with the largest piece comes last.
  return largestAround(cut.shapes, earlier.shapes) > largestAround(earlier.shapes, cut.shapes);
}

/** The area of the largest piece that the shapes cut into, or 0. Both lists begin with the smallest, as they may be long. */
function largestAround(shapes: readonly Shape[], pieces: readonly Shape[]): number {
  const largest = pieces.findLast((piece) => {
    for (const shape of shapes) {
      if (shape.area >= piece.area) return false;
      if (cutsInto(shape, piece)) return true;
    }
    return false;
  });
  return largest?.area ?? 0;
}

/**
 * Notches and dividing lines reach over the edge of their piece. So do the boxes of neighbours that fit into each other: if
 * they are of about the same size, they keep their order. The same outline, cut twice, does so, too.
 */
const cutsInto = (shape: Shape, piece: Shape): boolean =>
  2 * shape.area < piece.area ? reachesInto(shape, piece) : isWithin(shape, piece) && !isWithin(piece, shape);

/** In mm. A gap that is no wider than the cut doesn't hold the piece. */
const CLOSED_ENOUGH = 0.1;

/** In mm. Slots and dividing lines end on the edge, or very close to it. */
const ON_EDGE = 0.01;

const isWithin = (inner: Box, outer: Box): boolean =>
  inner.x >= outer.x - ON_EDGE &&
  inner.y >= outer.y - ON_EDGE &&
  inner.x + inner.width <= outer.x + outer.width + ON_EDGE &&
  inner.y + inner.height <= outer.y + outer.height + ON_EDGE;

const reachesInto = (inner: Box, outer: Box): boolean =>
  inner.x < outer.x + outer.width - ON_EDGE &&
  inner.y < outer.y + outer.height - ON_EDGE &&
  inner.x + inner.width > outer.x + ON_EDGE &&
  inner.y + inner.height > outer.y + ON_EDGE;
