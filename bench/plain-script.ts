/** How often an idle desktop computer does `work` in a millisecond. */
const TURNS_PER_MS = 6;

function work(): void {
  const points = Array.from({ length: 1000 }, (_, at) => ({ x: Math.sin(at), row: at % 7 }));
  points.sort((one, other) => one.x - other.x);
  const rows = new Map(points.map((point) => [point.row, point]));
  if (rows.size !== 7) throw new Error('Nothing was done');
}

/**
 * A baseline for cases that nothing else can be compared with: a script that takes `ms` milliseconds on an idle computer,
 * and longer on a slow or busy one.
 */
export const plainScript = (ms: number) => () => {
  for (let turn = 0; turn < ms * TURNS_PER_MS; turn++) work();
};
