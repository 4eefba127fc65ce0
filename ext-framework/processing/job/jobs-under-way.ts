import { pageState } from '@/common/page-state';
import { prepareExclusively } from '@/gcode/job/preparation-queue';

/** The jobs of all machines that are being made, or wait for that. */
const underWay = () =>
  pageState('jobs-being-made', () => ({
    count: 0,
    /** The user has switched to another machine meanwhile. */
    isLeft: false,
  }));

export function whileUnderWay<T>(making: Promise<T>): Promise<T> {
  const jobs = underWay();
  jobs.count++;
  return making.finally(() => {
    jobs.count--;
    jobs.isLeft &&= jobs.count > 0;
  });
}

export const prepareJob = <T>(make: () => Promise<T>): Promise<T> => whileUnderWay(prepareExclusively(make));

/** To be called when the user switches to another machine. Answers whether a job is still being made. */
export function leaveJobs(): boolean {
  const jobs = underWay();
  jobs.isLeft = jobs.count > 0;
  return jobs.isLeft;
}

export const areJobsLeft = (): boolean => underWay().isLeft;
