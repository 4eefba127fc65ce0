import type { LaserJob } from './laser-bench';
import { type LaserDesign, type LaserPen, valuesOf } from './laser-design';
import { RAISING, REORDERING, type Step } from './random-shapes';

/** What comes first whatever the user draws: the lower layer, the second light, and engraving ahead of cuts. */
function ranksOf(pen: LaserPen, { mode, settings, shapes, steps }: LaserDesign): number[] | undefined {
  // Reliefs come last, from the bottom up.
  if (mode === 'RELIEF_PROCESS' && pen.draws !== 'line') return undefined;
  const { pathPlanning, isProcessByLayer, processPath } = settings;
  const isByLayer =
    pathPlanning === 'custom' ? isProcessByLayer : pathPlanning !== 'auto' && processPath === 'layer';
  const ranks = [
    Number(valuesOf(pen).processingLightSource === 'blue'),
    Number(pen.type === 'VECTOR_CUTTING'),
  ];
  if (!isByLayer) return ranks;
  const changesOrder: readonly Step['kind'][] = [...REORDERING, ...RAISING];
  if (steps.some(({ kind }) => changesOrder.includes(kind))) return undefined;
  const layers = [...new Set(shapes.map(({ layer }) => layer))];
  const own = new Set(
    shapes.filter((shape) => shape.pen === pen && !shape.leftOut).map(({ layer }) => layer),
  );
  return own.size === 1 ? [layers.indexOf([...own][0]!), ...ranks] : undefined;
}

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

/** How far down the head goes for the layers of a relief, and whether it comes back. */
export function heightFaults(
  pens: readonly LaserPen[],
  { mode, mask }: LaserDesign,
  { burnt }: LaserJob,
): string[] {
  const end = burnt.at(-1)?.to.Z ?? 0;
  const faults = Math.abs(end) > 1e-6 ? [`The head stays at the height ${end}`] : [];
  if (mask) return faults;
  for (const pen of pens) {
    const { sliceNumber, zAxisMove, zLayers, zDecline } = valuesOf(pen) as Record<string, number>;
    const isRelief = mode === 'RELIEF_PROCESS' && pen.draws !== 'line';
    const wanted = isRelief && zAxisMove ? zDecline! * Math.floor((sliceNumber! - 1) / zLayers!) : 0;
    const lines = burnt.filter(({ power, feed }) => power && feed === pen.speed * 60);
    const depth = lines.reduce((deepest, { to }) => Math.max(deepest, -to.Z), Number.NEGATIVE_INFINITY);
    if (lines.length && Math.abs(depth - wanted) > 1e-6)
      faults.push(`${pen.type} is burnt ${depth} mm deep in place of ${wanted}`);
  }
  return faults;
}
