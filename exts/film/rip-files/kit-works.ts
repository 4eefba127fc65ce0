import { pageState } from '@/common/page-state';
import { withTimeout } from '@/common/timing';
import { printKitOf } from '../../printer-core/phone';

/** A kit that does not answer must not keep the next print. */
const END_MS = 5000;

interface KitWork {
  /** Absent while the print is only estimated. */
  readonly taskId?: string;
}

/** What the phone's kit makes of prints now, for whichever printer. */
const works = () => pageState('film-kit-works', () => new Set<KitWork>());

const ending = () => pageState('film-kit-ending', () => ({ last: Promise.resolve<unknown>(undefined) }));

/** Ends all that the kit is at. On a slow phone that also meets what has begun since: the next work waits for it. */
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

/** The kit can only end all that it is at. */
export const isKitAtOthers = (taskId?: string): boolean =>
  [...works()].some((work) => !work.taskId || work.taskId !== taskId);

export const isKitAt = (taskId: string): boolean => [...works()].some((work) => work.taskId === taskId);
