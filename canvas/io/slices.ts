import { runLater, type Steps } from '../geometry/steps';

/** Milliseconds: a tap between two slices doesn't notice. */
const SLICE = 10;

/** Lets the page do what waits. Timers would wait longer than that. */
function otherTasks(): Promise<void> {
  const { port1, port2 } = new MessageChannel();
  return new Promise((resolve) => {
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(undefined);
  });
}

/** Long work in slices: it yields wherever it may be interrupted. */
export function runInSlices<T>(work: Steps<T>): Promise<T> {
  let end = performance.now() + SLICE;
  function* slices(): Steps<T> {
    let step = work.next();
    while (!step.done) {
      if (performance.now() >= end) {
        yield otherTasks();
        end = performance.now() + SLICE;
      }
      step = work.next();
    }
    return step.value;
  }
  return runLater(slices());
}
