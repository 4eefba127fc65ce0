import { pageState } from '@/common/page-state';

interface KitWork {
  /** Absent while the print is only estimated. */
  readonly taskId?: string;
}

/** What the phone's kit makes of prints now, for whichever printer. */
const works = () => pageState('film-kit-works', () => new Set<KitWork>());

export async function noteKitWork<T>(work: KitWork, run: () => Promise<T>): Promise<T> {
  works().add(work);
  try {
    return await run();
  } finally {
    works().delete(work);
  }
}

/** The kit can only end all that it is at. */
export const isKitAtOthers = (taskId?: string): boolean =>
  [...works()].some((work) => !work.taskId || work.taskId !== taskId);
