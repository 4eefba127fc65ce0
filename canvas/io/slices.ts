import { createPauses } from '@/common/slices';
import { runLater, type Steps } from '../geometry/steps';

/** Runs long work with pauses for other work. It can be interrupted wherever it yields. */
export function runInSlices<T>(work: Steps<T>): Promise<T> {
  const pause = createPauses();
  function* slices(): Steps<T> {
    let step = work.next();
    while (!step.done) {
      const others = pause();
      if (others) yield others;
      step = work.next();
    }
    return step.value;
  }
  return runLater(slices());
}
