import { pageState } from './page-state';

/** The program of a thread that answers each message after the time that it names. */
const PROGRAM = 'onmessage = ({ data: { id, ms } }) => setTimeout(postMessage, ms, id)';

interface TimerThread {
  readonly waiting: Map<number, () => void>;
  lastId: number;
  worker?: Worker;
}

function startThread(): TimerThread {
  const thread: TimerThread = { waiting: new Map(), lastId: 0 };
  try {
    thread.worker = new Worker(URL.createObjectURL(new Blob([PROGRAM])));
    thread.worker.onmessage = ({ data }) => thread.waiting.get(data)?.();
  } catch {
    // Without a thread, the page's own timers have to do.
  }
  return thread;
}

/**
 * As `setTimeout`, but also on time in a hidden page, whose own timers wait for the next full second or longer: there, too,
 * the next way to stop a machine has to be tried soon. Returns a function that stops the timer.
 */
export function startTimer(run: () => void, ms: number): () => void {
  const isHidden = globalThis.document?.hidden === true;
  const thread = isHidden ? pageState('timer-thread', startThread) : undefined;
  if (!thread?.worker) {
    const timer = setTimeout(run, ms);
    return () => clearTimeout(timer);
  }
  const id = ++thread.lastId;
  const stop = () => {
    thread.waiting.delete(id);
    clearTimeout(timer);
  };
  const end = () => {
    stop();
    run();
  };
  // Also armed here, as the browser may end the thread.
  const timer = setTimeout(end, ms);
  thread.waiting.set(id, end);
  thread.worker.postMessage({ id, ms });
  return stop;
}
