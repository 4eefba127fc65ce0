import { createPauses } from '@/common/slices';
import { runLater, type Steps } from '../geometry/steps';

/** Long work in slices: it yields wherever it may be interrupted. */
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
