import { isSameData } from '@/common/plain-data';
import type { DisplaySnapshot } from '../core/operation-record';
import { settled } from '../displays/display';
import type { Point } from '../geometry/types';

type Snapshots = ReadonlyMap<string, DisplaySnapshot>;

/** The fields that a drag changes. */
const PLACE = ['x', 'y', 'offsetX', 'offsetY'] as const;
const NUMBERS = PLACE.length + 2;
/** Older names of the offset, which paths also have. */
const OLDER_PLACE: Partial<Record<string, 'offsetX' | 'offsetY'>> = {
  graphicX: 'offsetX',
  graphicY: 'offsetY',
};
const PLACE_FIELDS: ReadonlySet<string> = new Set([...PLACE, 'matrixByViewport']);

/** The outline of a text's sign. */
type SignRecord = Record<(typeof PLACE)[number] | 'graphicX' | 'graphicY', number> & { dPath: string };
const signsOf = (snapshot: DisplaySnapshot) => (snapshot as { charJSONs?: SignRecord[] }).charJSONs;

const moveSign = (sign: SignRecord, { x, y }: Point): SignRecord => ({
  ...sign,
  x: settled(sign.x + x),
  y: settled(sign.y + y),
  offsetX: settled(sign.offsetX + x),
  offsetY: settled(sign.offsetY + y),
  graphicX: settled(sign.graphicX + x),
  graphicY: settled(sign.graphicY + y),
});

const distanceOf = (before: DisplaySnapshot, after: DisplaySnapshot): Point => ({
  x: after.matrixByViewport.tx - before.matrixByViewport.tx,
  y: after.matrixByViewport.ty - before.matrixByViewport.ty,
});

/** Smaller distances are rounding errors, which no machine could notice. */
const SAME_PLACE = 1e-8;

/** Whether a text's signs have only moved together with it. Their outlines are compared, too; their style is the text's. */
function areSignsMoved(before: DisplaySnapshot, after: DisplaySnapshot): boolean {
  const [old, signs] = [signsOf(before), signsOf(after)];
  const { x, y } = distanceOf(before, after);
  return (
    old?.length === signs?.length &&
    !!signs?.every((sign, at) => {
      const { x: oldX, y: oldY, dPath } = old![at]!;
      const isThere = Math.abs(sign.x - oldX - x) + Math.abs(sign.y - oldY - y) < SAME_PLACE;
      return isThere && sign.dPath === dPath;
    })
  );
}

function isOnlyMoved(before: DisplaySnapshot, after: DisplaySnapshot): boolean {
  const { a, b, c, d } = before.matrixByViewport;
  const matrix = after.matrixByViewport;
  if (matrix.a !== a || matrix.b !== b || matrix.c !== c || matrix.d !== d) return false;
  const isSame = (key: string) => {
    if (PLACE_FIELDS.has(key)) return true;
    if (key === 'charJSONs') return areSignsMoved(before, after);
    const value = after[key as keyof DisplaySnapshot];
    const place = OLDER_PLACE[key];
    return place ? value === after[place] : isSameData(before[key as keyof DisplaySnapshot], value);
  };
  const keys = Object.keys(after);
  return keys.length === Object.keys(before).length && keys.every(isSame);
}

/**
 * The snapshots of displays that were only moved. Only their places are kept, and all else is taken from an earlier step:
 * whole records of thousands of displays at each drag would take more memory than many phones allow.
 */
class MovedSnapshots implements ReadonlyMap<string, DisplaySnapshot> {
  private readonly places: Float64Array;
  /** Snapshots that were completed later, as when a font has loaded. */
  private readonly replaced = new Map<string, DisplaySnapshot>();

  constructor(
    /** For each display, the index of its place and of its earlier record. Steps that move the same displays share it. */
    readonly index: ReadonlyMap<string, number>,
    private readonly earlier: readonly DisplaySnapshot[],
    snapshots: Snapshots,
  ) {
    this.places = new Float64Array(NUMBERS * index.size);
    let at = 0;
    for (const { matrixByViewport, ...record } of snapshots.values()) {
      for (const field of PLACE) this.places[at++] = record[field] as number;
      this.places[at++] = matrixByViewport.tx;
      this.places[at++] = matrixByViewport.ty;
    }
  }

  get size(): number {
    return this.index.size;
  }

  has(id: string): boolean {
    return this.index.has(id);
  }

  /** The earlier record, which has everything but the present place. */
  baseOf(id: string): DisplaySnapshot | undefined {
    return this.replaced.get(id) ?? this.earlier[this.index.get(id) ?? -1];
  }

  get(id: string): DisplaySnapshot | undefined {
    const index = this.index.get(id);
    if (index === undefined) return undefined;
    const replaced = this.replaced.get(id);
    if (replaced) return replaced;
    const base = this.earlier[index]!;
    const [x, y, offsetX, offsetY, tx, ty] = this.places.subarray(NUMBERS * index) as unknown as number[];
    const matrixByViewport = { ...base.matrixByViewport, tx: tx!, ty: ty! };
    const older = 'graphicX' in base ? { graphicX: offsetX, graphicY: offsetY } : {};
    const moved = { ...base, x, y, offsetX, offsetY, ...older, matrixByViewport } as DisplaySnapshot;
    const signs = signsOf(base);
    if (!signs) return moved;
    const distance = distanceOf(base, moved);
    return Object.assign(moved, { charJSONs: signs.map((sign) => moveSign(sign, distance)) });
  }

  set(id: string, snapshot: DisplaySnapshot): this {
    this.replaced.set(id, snapshot);
    return this;
  }

  keys() {
    return this.index.keys();
  }

  *values(): MapIterator<DisplaySnapshot> {
    for (const id of this.index.keys()) yield this.get(id)!;
  }

  *entries(): MapIterator<[string, DisplaySnapshot]> {
    for (const id of this.index.keys()) yield [id, this.get(id)!];
  }

  [Symbol.iterator](): MapIterator<[string, DisplaySnapshot]> {
    return this.entries();
  }

  forEach(callback: (value: DisplaySnapshot, key: string, map: Snapshots) => void): void {
    for (const [id, snapshot] of this) callback(snapshot, id, this);
  }
}

/** The snapshots in the form in which a step keeps them. `findEarlier` returns those of the steps before. */
export function keepSnapshots(
  snapshots: Snapshots,
  findEarlier: (id: string) => Snapshots | undefined,
): Snapshots {
  const earlier: DisplaySnapshot[] = [];
  let shared: ReadonlyMap<string, number> | undefined;
  for (const [id, snapshot] of snapshots) {
    const known = findEarlier(id);
    const base = known instanceof MovedSnapshots ? known.baseOf(id) : known?.get(id);
    if (!base || !isOnlyMoved(base, snapshot)) return snapshots;
    if (known instanceof MovedSnapshots) shared ??= known.index;
    earlier.push(base);
  }
  const ids = [...snapshots.keys()];
  const isShared = shared?.size === ids.length && ids.every((id, at) => shared!.get(id) === at);
  const index = isShared ? shared! : new Map(ids.map((id, at) => [id, at]));
  return new MovedSnapshots(index, earlier, snapshots);
}
