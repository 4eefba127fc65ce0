/** On an idle desktop computer. */
const TURNS_PER_MS = 6;

function work(): void {
  const points = Array.from({ length: 1000 }, (_, at) => ({ x: Math.sin(at), row: at % 7 }));
  points.sort((one, other) => one.x - other.x);
  const rows = new Map(points.map((point) => [point.row, point]));
  if (rows.size !== 7) throw new Error('Nothing was done');
}

/**
 * What to measure against when nothing else does the same work: script that takes so many milliseconds on an idle
 * computer, and longer wherever everything does.
 */
export const plainScript = (ms: number) => () => {
  for (let turn = 0; turn < ms * TURNS_PER_MS; turn++) work();
};
