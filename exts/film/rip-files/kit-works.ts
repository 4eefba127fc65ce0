import { pageState } from '@/common/page-state';
import { withTimeout } from '@/common/timing';
import { printKitOf } from '../../printer-core/phone';

/** A kit that doesn't answer must not hold up the next print. */
const END_MS = 5000;

interface KitWork {
  /** Missing while the print is only estimated. */
  readonly taskId?: string;
}

/** What the phone's kit works on now, for all printers. */
const works = () => pageState('film-kit-works', () => new Set<KitWork>());

const ending = () => pageState('film-kit-ending', () => ({ last: Promise.resolve<unknown>(undefined) }));

/**
 * Ends everything that the kit works on. On a slow phone that also hits work that has begun since, so new work waits for it.
 */
export function endKitWorks(ext: Parameters<typeof printKitOf>[0]): Promise<unknown> {
  const ended = Promise.resolve(printKitOf(ext).terminatePVFileProcess?.());
  ending().last = withTimeout(ended, END_MS).catch(() => undefined);
  return ending().last;
}

export async function noteKitWork<T>(work: KitWork, run: () => Promise<T>): Promise<T> {
  works().add(work);
  try {
    await ending().last;
    return await run();
  } finally {
    works().delete(work);
  }
}

/** The kit can't end a single work, only all of them. So this tells whether it works on others. */
export const isKitAtOthers = (taskId?: string): boolean =>
  [...works()].some((work) => !work.taskId || work.taskId !== taskId);

export const isKitAt = (taskId: string): boolean => [...works()].some((work) => work.taskId === taskId);
