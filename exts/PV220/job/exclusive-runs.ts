import type { Logger } from '@/common/log';
import { AsyncQueue } from '@/common/queue';

/** One for all printers: they share the folder of the prepared job. */
const queue = new AsyncQueue();
/** Of the previews that are drawn or wait. */
const previews = new Set<AbortController>();

/** What becomes of the previews when the turn is asked for. Those that make room are drawn anew behind it. */
const fates = {
  estimate: 'make room',
  // Takes a moment only, and may be asked for all the time.
  inkMode: 'stay',
  preview3d: 'stay',
  // Who has a print begin looks no longer, and the page is needed for its cancel.
  print: 'end',
  project: 'make room',
  resend: 'make room',
  resume: 'make room',
} as const;
export type Turn = keyof typeof fates;
export const PREVIEWS_END = fates.print;

function takeTurn<T>(label: Turn, task: () => Promise<T>, logger: Logger): Promise<T> {
  const asked = Date.now();
  return queue.pushAsync(() => {
    const waitedMs = Date.now() - asked;
    if (waitedMs > 0) logger.log('runExclusive.queued', { label, waitedMs });
    return task();
  });
}

/** Runs the task after every earlier one, whatever became of that. */
export function runExclusive<T>(turn: Turn, task: () => Promise<T>, logger: Logger): Promise<T> {
  const fate = fates[turn];
  if (fate !== 'stay') for (const run of previews) run.abort(fate);
  return takeTurn(turn, task, logger);
}

/** The same for a preview, which ends at its next step when `run` is aborted: the reason is its fate. */
export async function runPreview<T>(
  task: () => Promise<T>,
  { run, logger }: { run: AbortController; logger: Logger },
): Promise<T> {
  previews.add(run);
  try {
    return await takeTurn('preview3d', task, logger);
  } finally {
    previews.delete(run);
  }
}
