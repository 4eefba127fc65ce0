import type { Logger } from '@/common/log';
import { AsyncQueue } from '@/common/queue';

/** One queue for all printers, as they share the folder of the prepared job. */
const queue = new AsyncQueue();
/** The previews that are being drawn, or wait for that. */
const previews = new Set<AbortController>();

/** What happens to the previews when a task asks for its turn. Those that make room are drawn again after it. */
const fates = {
  estimate: 'make room',
  // Takes only a moment, and may be asked for all the time.
  inkMode: 'stay',
  preview3d: 'stay',
  // A user who begins a print no longer looks at the preview, and the page must be free for his cancel.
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

/** The same for a preview. When `run` is aborted, the preview ends at its next step. The reason of the abort is its fate. */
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
