/*
 * Compares what a laser has burnt with what its design asks for, and answers the faults as
 * sentences, or an empty list. It first settles whether the job had to be refused. Then the moves
 * are sorted to pens by their feed, and the burns of each pen are checked as lines, areas or
 * photos with the help of a StrokeMap. Order, heights, axis and frame are checked beside that.
 * Pens need distinct speeds, or their burns would be mixed up.
 */
import type { PlacedMove } from '@/sim/machines/workpiece';
import { heightFaults, orderFaults } from './burning-order';
import type { LaserJob } from './laser-bench';
import { type LaserDesign, type LaserPen, lightOf, valuesOf } from './laser-design';
import { levelAt } from './photo';
import {
  type Box,
  boxAround,
  centreOf,
  distanceTo,
  lengthOf,
  type Point,
  pointsOn,
  type Stroke,
  StrokeMap,
  strokesOf,
  windingAt,
} from './plane';
import { hasEdgeAt, isInside, probesOf } from './probes';
import { boxOfJob, outlinesOf, type Shape } from './random-shapes';

/** In mm. Programs have three decimals, and both the drawing and the program replace curves by lines. */
const LINE_TOLERANCE = 0.06;
const WHITE = 255;
const MM_PER_INCH = 25.4;

interface Burn extends Stroke {
  /**
   * In the scale of the program, ten times that of the pen: 40 is burnt as 400.
   */
  power: number;
  light: PlacedMove['light'];
}

/** Describes what the laser has not burnt though the design asks for it, and the other way round. */
export function differences(design: LaserDesign, job: LaserJob | string): string[] {
  const expected = isBeyondBed(design) ? 'boundary' : undefined;
  // A refusal for the expected reason is no fault. Any other key, or a job that was made despite
  // its bounds, gives a single fault, and the checks below only see jobs that were burnt.
  if (typeof job === 'string' || expected) {
    return job === expected
      ? []
      : [`It should be ${expected ?? 'burnt'}, and was ${typeof job === 'string' ? job : 'burnt'}`];
  }
  // Pens are told apart by identity, so one that several shapes share counts once. A pen whose
  // shapes are all left out is missing here, which makes any burn at its speed a strange one.
  const pens = [...new Set(design.shapes.filter(({ leftOut }) => !leftOut).map(({ pen }) => pen))];
  return [
    ...pens.flatMap((pen) => differencesOf(pen, design, job)),
    ...orderFaults(pens, design, job),
    ...heightFaults(pens, design, job),
    ...strangeBurns(pens, job),
    ...axisFaults(design, job),
    ...frameDifferences(design, job),
  ];
}

/** An axis that an attachment turns has no end. */
function isBeyondBed({ mode, bed, mask, shapes }: LaserDesign): boolean {
  // With a mask only its own box counts, as the shapes are cut to it.
  const { left, top, right, bottom } = mask ? boxAround(mask.lines.flat()) : boxOfJob(shapes);
  // The margin absorbs rounding: on a bed of 220, an edge at 220.005 still fits.
  const beyond = (low: number, high: number) => low < -0.01 || high > bed + 0.01;
  return (
    (mode !== 'CONVEYOR_EXTENSION' && beyond(left, right)) ||
    (mode !== 'LASER_CYLINDER' && beyond(top, bottom))
  );
}

function strangeBurns(pens: readonly LaserPen[], { burnt }: LaserJob): string[] {
  // Feeds are per minute and the speeds of pens per second, so a speed of 23 gives 1380.
  const feeds = pens.map(({ speed }) => speed * 60);
  const strange = burnt.filter(({ power, feed }) => power && !feeds.includes(feed));
  return strange.length ? [`${strange.length} lines are burnt at speeds that nobody has set`] : [];
}

/** A turning object lies below the light only at its axis. */
function axisFaults({ mode, axis }: LaserDesign, { burnt, framed }: LaserJob): string[] {
  if (mode !== 'LASER_CYLINDER') return [];
  // Moves without light may go anywhere, so only those with power are held to the axis.
  const beside = [...burnt, ...framed].find(({ power, to }) => power && to.Y !== axis);
  return beside ? [`The light is at ${beside.to.Y} in place of the axis at ${axis}`] : [];
}

/** On a page, these lasers frame designs that are smaller than this with the arms of a cross. In mm. */
const ARMS = 30;
const isCrossed = ({ isOnPage, laser, mode }: LaserDesign) =>
  isOnPage && ['LR330', 'LR380'].includes(laser) && ['LASER_PLANE', 'RELIEF_PROCESS'].includes(mode);

function frameOf(design: LaserDesign): Box {
  const { shapes, mask, bed } = design;
  const box = mask ? boxAround(mask.lines.flat()) : boxOfJob(shapes);
  if (!isCrossed(design)) return box;
  // A design from 0 to 10 has its centre at 5, so its arms would reach from -10 to 20. Held to the
  // bed, the frame goes from 0 to 20. A design wider than the arms keeps its own sides.
  const [x, y] = centreOf(box);
  return {
    left: Math.min(box.left, Math.max(0, x - ARMS / 2)),
    top: Math.min(box.top, Math.max(0, y - ARMS / 2)),
    right: Math.max(box.right, Math.min(bed, x + ARMS / 2)),
    bottom: Math.max(box.bottom, Math.min(bed, y + ARMS / 2)),
  };
}

function frameDifferences(design: LaserDesign, { framed }: LaserJob): string[] {
  // Moves without power only bring the head to the frame, and would widen the box.
  const lines = framed.filter(({ power }) => power);
  const wanted = frameOf(design);
  const seen = boxAround(lines.flatMap(({ start, end }) => [start, end]));
  // On an attachment the frame is scanned, which is coarse.
  const tolerance = ['LASER_CYLINDER', 'CONVEYOR_EXTENSION'].includes(design.mode) ? 2.1 : 0.1;
  const isOff = (['left', 'top', 'right', 'bottom'] as const).some(
    (side) => Math.abs(wanted[side] - seen[side]) > tolerance,
  );
  return isOff ? [`The frame is ${JSON.stringify(seen)} in place of ${JSON.stringify(wanted)}`] : [];
}

function differencesOf(pen: LaserPen, design: LaserDesign, { burnt }: LaserJob): string[] {
  const shapes = design.shapes.filter((shape) => shape.pen === pen && !shape.leftOut);
  const burns = burnt
    .filter(({ power, feed }) => power && feed === pen.speed * 60)
    .map(({ start: from, end: to, power, light }): Burn => ({ from, to, power, light }));
  const light = lightOf(pen, design);
  const faults = burns.some((burn) => burn.light !== light) ? ['by the wrong light'] : [];
  // The winding is zero outside the mask's outline, and that is what the mask hides. Without a
  // mask nothing is cut.
  const isCut = (point: Point) => Boolean(design.mask) && !windingAt(point, design.mask!.lines);
  const isAtCut = (point: Point, distance: number) => isNear(point, design.mask?.lines ?? [], distance);
  const task: Task = { pen, shapes, burns, isCut, isAtCut };
  if (pen.draws === 'photo') faults.push(...photoFaults(task));
  else if (pen.draws === 'area') faults.push(...areaFaults(task));
  else faults.push(...lineFaults(task));
  return faults.map(
    (fault) => `${pen.type} of ${shapes.map(({ id, kind }) => `${id} (${kind})`).join(', ')}: ${fault}`,
  );
}

interface Task {
  pen: LaserPen;
  shapes: Shape[];
  burns: Burn[];
  /** Whether the mask hides the place. */
  isCut(point: Point): boolean;
  /**
   * Whether the outline of the mask passes closer than the distance. The checks leave such places
   * out, since either result is acceptable there.
   */
  isAtCut(point: Point, distance: number): boolean;
}

function isNear(point: Point, lines: readonly (readonly Point[])[], distance: number): boolean {
  // Each point is joined to the one before it. The last is not joined to the first, so an outline
  // has to repeat its start to be closed.
  return lines.some((line) =>
    line.some((to, at) => at > 0 && distanceTo(point, line[at - 1]!, to) < distance),
  );
}

const at = ([x, y]: Point) => `${x.toFixed(2)}, ${y.toFixed(2)}`;

/**
 * Looks both ways: each wanted point needs a burn nearby, and each burn has to lie on a wanted
 * line. Neither shows how often a line was burnt, so the total lengths are compared after that,
 * and the power last.
 */
function lineFaults({ pen, shapes, burns, isCut, isAtCut }: Task): string[] {
  const { power, repeat } = valuesOf(pen) as { power: number; repeat: number };
  const wanted = shapes.flatMap((shape) => outlinesOf(shape).flatMap(strokesOf));
  const map = new StrokeMap(burns);
  const step = 0.5;
  let length = 0;
  /** Along the edge of a mask, lines may be cut or not. */
  let doubtful = 0;
  for (const stroke of wanted) {
    const points = pointsOn(stroke, step);
    for (const point of points) {
      const isAtEdge = isAtCut(point, 2 * LINE_TOLERANCE);
      // Each point stands for an equal share of its stroke: with 20 points on 10 mm, it counts for
      // 0.5 mm.
      if (isAtEdge) doubtful += lengthOf(stroke) / points.length;
      if (isAtEdge || isCut(point)) continue;
      length += lengthOf(stroke) / points.length;
      if (!map.near(point, LINE_TOLERANCE).length) return [`nothing is burnt at ${at(point)}`];
    }
  }
  const wantedMap = new StrokeMap(wanted);
  const stray = burns
    .flatMap((burn) => pointsOn(burn, 1))
    .find((point) => !wantedMap.near(point, LINE_TOLERANCE).length);
  if (stray) return [`it burns beside the line at ${at(stray)}`];
  const burntLength = burns.reduce((sum, burn) => sum + lengthOf(burn), 0);
  const excess = burntLength - length * repeat;
  const tolerance = 2 + 0.02 * length * repeat;
  // For 100 mm burnt twice the tolerance is 2 + 4 = 6, so 194 to 206 mm pass. With 10 doubtful mm
  // the upper limit rises by 20 to 226, while the lower one stays, as doubtful lines are not part
  // of the wanted length.
  if (excess < -tolerance || excess > tolerance + doubtful * repeat) {
    return [`${burntLength.toFixed(1)} mm are burnt in place of ${repeat} x ${length.toFixed(1)}`];
  }
  const wrong = burns.find((burn) => burn.power !== power * 10);
  return wrong ? [`the power is ${wrong.power} in place of ${power * 10}`] : [];
}

/** Counts how many times places are burnt that only one shape covers. */
class PassCount {
  private probes = 0;
  private passes = 0;

  /** In each pass, the lines on both sides count by their distance, as the place may lie just between them. */
  add(point: Point, map: StrokeMap<Stroke>, gap: number): void {
    this.probes++;
    for (const { from, to } of map.near(point, gap)) this.passes += 1 - distanceTo(point, from, to) / gap;
  }

  faults(wanted: number): string[] {
    const seen = this.passes / this.probes;
    // Up to 20 probes are too few to judge. This also covers a count without probes, whose share
    // is not a number.
    const isOff = this.probes > 20 && Math.abs(seen - wanted) > 0.1 * wanted;
    return isOff ? [`it is burnt ${seen.toFixed(2)} times in place of ${wanted}`] : [];
  }
}

function areaFaults({ pen, shapes, burns, isCut, isAtCut }: Task): string[] {
  const { power, repeat, density, sliceNumber = 1 } = valuesOf(pen) as Record<string, number>;
  // With repeat 2, three slices and crossed lines, each place is burnt 2 x 3 x 2 = 12 times.
  const passes = repeat! * sliceNumber * (valuesOf(pen).crossAngle ? 2 : 1);
  // The density is in lines per cm, so 20 leaves 0.5 mm between two lines.
  const gap = 10 / density!;
  const map = new StrokeMap(burns);
  const count = new PassCount();
  for (const point of probesOf(shapes)) {
    if (hasEdgeAt(point, shapes, 2 * gap) || isAtCut(point, 2 * gap)) continue;
    const covering = isCut(point) ? 0 : shapes.filter((shape) => isInside(shape, point)).length;
    // Inside a filled area no place is further than half a gap from a line, so 0.75 finds one with
    // some room for rounding.
    const near = map.near(point, 0.75 * gap);
    if (covering > 0 !== near.length > 0)
      return [`${covering > 0 ? 'nothing' : 'something'} is burnt at ${at(point)}`];
    if (near.some((burn) => burn.power !== power! * 10))
      return [`the power is ${near[0]!.power} in place of ${power! * 10}`];
    // Where shapes overlap, only the presence and the power of burns are checked, not their
    // number.
    if (covering === 1) count.add(point, map, gap);
  }
  // At its ends, a turned engraving may lack a dot or two.
  const missing = shapes
    .filter(({ kind }) => kind === 'LINE')
    .flatMap((line) => outlinesOf(line).flatMap(strokesOf))
    .flatMap((stroke) => pointsOn(stroke, 1))
    .find((point) => !isCut(point) && !isAtCut(point, 2 * gap) && !map.near(point, 3 * gap).length);
  // Shapes of the kind LINE are looked for along their strokes, apart from the probes above. The
  // passes are judged only when none of these is missing.
  return missing ? [`no line is burnt at ${at(missing)}`] : count.faults(passes);
}

function photoFaults({ pen, shapes, burns, isCut, isAtCut }: Task): string[] {
  const { bitmapMode, powerMinMaxRange, bitmapEngraveMode } = valuesOf(pen);
  const { power, density, dpi, repeat, sliceNumber = 1 } = valuesOf(pen) as Record<string, number>;
  const gap = bitmapEngraveMode === 'dot' ? MM_PER_INCH / dpi! : 10 / density!;
  const map = new StrokeMap(burns);
  const [low, high] = powerMinMaxRange as [number, number];
  const count = new PassCount();
  const powerOf = (level: number) => {
    if (bitmapMode !== 'grayscale') return power! * 10;
    // The layers of a relief are black or white.
    return 10 * (low + (high - low) * (pen.type === 'RELIEF' ? 1 : 1 - level / WHITE));
  };
  for (const point of probesOf(shapes)) {
    // A pixel that is half white may be burnt, and a turned line ends up to half a pixel later.
    if (hasEdgeAt(point, shapes, 2.5 * gap) || isAtCut(point, 2.5 * gap)) continue;
    // White, and places outside a shape, ask for no burn and drop out. Overlapping pictures leave
    // one level each.
    const levels = isCut(point)
      ? []
      : shapes.map((shape) => levelAt(shape, point) ?? WHITE).filter((level) => level !== WHITE);
    // Dots may lie anywhere.
    if (bitmapMode !== 'grayscale' && levels.some((level) => level !== 0)) continue;
    const wanted = levels.map(powerOf);
    const lines = map.near(point, 0.75 * gap);
    const near = lines.map((burn) => burn.power);
    // Powers may differ by 6 in the scale of the program, which is 0.6 in that of the pen.
    const isSame = (a: number, b: number) => Math.abs(a - b) <= 6;
    // Each wanted power has to be found nearby, and each power nearby has to be wanted. At a white
    // or hidden place nothing is wanted, so any burn there is strange.
    const missing = wanted.find((one) => !near.some((other) => isSame(one, other)));
    const strange = near.find((one) => !wanted.some((other) => isSame(one, other)));
    if (missing !== undefined || strange !== undefined) {
      return [
        `the powers at ${at(point)} are ${near.join(', ') || 'none'} in place of ${wanted.join(', ') || 'none'}`,
      ];
    }
    // Passes are counted only where a single picture is fully black.
    if (levels.length === 1 && levels[0] === 0) count.add(point, map, gap);
  }
  return count.faults(repeat! * sliceNumber);
}
