import type { LaserJob } from './laser-bench';
import { type LaserDesign, type LaserPen, lightOf, valuesOf } from './laser-design';
import { boxAround, type Point } from './plane';
import { outlinesOf, RAISING, REORDERING, type Step } from './random-shapes';

/**
 * The ranks that decide the order, whatever the user draws: first the lower layer, then the second light, then engraving
 * before cuts.
 */
function ranksOf(pen: LaserPen, design: LaserDesign): number[] | undefined {
  const { mode, settings, shapes, steps } = design;
  // Reliefs come last, from the bottom up.
  if (mode === 'RELIEF_PROCESS' && pen.draws !== 'line') return undefined;
  const { pathPlanning, isProcessByLayer, processPath } = settings;
  const isByLayer =
    pathPlanning === 'custom' ? isProcessByLayer : pathPlanning !== 'auto' && processPath === 'layer';
  const ranks = [Number(lightOf(pen, design) === 'blue'), Number(pen.type === 'VECTOR_CUTTING')];
  const heights = heightsOf(pen, design);
  if (heights.length > 0) return heights.length === 1 ? [...heights, ...ranks] : undefined;
  if (!isByLayer) return ranks;
  const changesOrder: readonly Step['kind'][] = [...REORDERING, ...RAISING, 'unite'];
  if (steps.some(({ kind }) => changesOrder.includes(kind))) return undefined;
  const layers = [...new Set(shapes.map(({ layer }) => layer))];
  const own = new Set(
    shapes.filter((shape) => shape.pen === pen && !shape.leftOut).map(({ layer }) => layer),
  );
  return own.size === 1 ? [layers.indexOf([...own][0]!), ...ranks] : undefined;
}

const heightsOf = (pen: LaserPen, { shapes }: LaserDesign): number[] => [
  ...new Set(
    shapes.flatMap((shape) => (shape.pen === pen && !shape.leftOut ? (shape.materialHeight ?? []) : [])),
  ),
];

function compare(one: readonly number[], other: readonly number[]): number {
  const at = one.findIndex((rank, index) => rank !== other[index]);
  return at < 0 ? 0 : one[at]! - other[at]!;
}

export function orderFaults(pens: readonly LaserPen[], design: LaserDesign, { burnt }: LaserJob): string[] {
  const times = new Map<number, [first: number, last: number]>();
  for (const [at, { power, feed }] of burnt.entries())
    if (power) times.set(feed, [times.get(feed)?.[0] ?? at, at]);
  const known = pens.flatMap((pen) => {
    const [ranks, time] = [ranksOf(pen, design), times.get(pen.speed * 60)];
    return ranks && time ? { pen, ranks, time } : [];
  });
  return known.flatMap(({ pen, ranks, time }) =>
    known
      .filter((other) => compare(ranks, other.ranks) < 0 && time[1] > other.time[0])
      .map(
        (other) =>
          `${pen.type} at ${pen.speed} mm/s should come before ${other.pen.type} at ${other.pen.speed} mm/s`,
      ),
  );
}

/** In mm: how far above its zero the head stands when it burns the bare bed. */
const BED_LEVEL: Record<string, number> = { LR360: 12, LR390: 6, 'LR390-CLASS-4': 6 };

/** How far the head goes down for each step of a relief, in mm; 0 for the first one, and for all else. */
function stepsOf(pen: LaserPen, { mode }: LaserDesign): number[] {
  const { sliceNumber, zAxisMove, zLayers, zDecline } = valuesOf(pen) as Record<string, number>;
  const isRelief = mode === 'RELIEF_PROCESS' && pen.draws !== 'line';
  const count = isRelief && zAxisMove ? Math.floor((sliceNumber! - 1) / zLayers!) : 0;
  return Array.from({ length: count + 1 }, (_, step) => step * (zDecline ?? 0));
}

/** Whether the head follows the material's heights. It stays at the last one. */
function levelFaults(pens: readonly LaserPen[], design: LaserDesign, { burnt }: LaserJob): string[] {
  const level = BED_LEVEL[design.laser] ?? 8;
  return pens.flatMap((pen) => {
    const steps = stepsOf(pen, design);
    const places = design.shapes.flatMap((shape) => {
      const { left, top, right, bottom } = boxAround(outlinesOf(shape).flat());
      const isAt = ([x, y]: Point) => x > left - 1 && x < right + 1 && y > top - 1 && y < bottom + 1;
      return shape.pen === pen && !shape.leftOut ? [{ isAt, height: level + shape.materialHeight! }] : [];
    });
    const wrong = burnt.find(
      ({ power, feed, start, to }) =>
        power &&
        feed === pen.speed * 60 &&
        !places.some(
          ({ isAt, height }) => isAt(start) && steps.some((step) => Math.abs(height - step - to.Z) < 1e-6),
        ),
    );
    return wrong ? [`${pen.type} is burnt at the height ${wrong.to.Z} at ${wrong.start}`] : [];
  });
}

/** How far down the head goes for the layers of a relief, and whether it comes back. */
export function heightFaults(pens: readonly LaserPen[], design: LaserDesign, job: LaserJob): string[] {
  const { mask, shapes } = design;
  const { burnt } = job;
  if (shapes.some(({ materialHeight }) => materialHeight !== undefined))
    return levelFaults(pens, design, job);
  const end = burnt.at(-1)?.to.Z ?? 0;
  const faults = Math.abs(end) > 1e-6 ? [`The head stays at the height ${end}`] : [];
  if (mask) return faults;
  for (const pen of pens) {
    const wanted = stepsOf(pen, design).at(-1)!;
    const lines = burnt.filter(({ power, feed }) => power && feed === pen.speed * 60);
    const depth = lines.reduce((deepest, { to }) => Math.max(deepest, -to.Z), Number.NEGATIVE_INFINITY);
    if (lines.length && Math.abs(depth - wanted) > 1e-6)
      faults.push(`${pen.type} is burnt ${depth} mm deep in place of ${wanted}`);
  }
  return faults;
}
