import { pageState } from './page-state';

/** The program of a thread that answers each message after the time that it names. */
const PROGRAM = 'onmessage = ({ data: { id, ms } }) => setTimeout(postMessage, ms, id)';

interface Timer {
  /** By `performance.now()`. */
  readonly due: number;
  end(): void;
}

function createTimers() {
  const waiting = new Map<number, Timer>();
  globalThis.addEventListener?.('visibilitychange', () => waiting.forEach(runAside));
  return { waiting, lastId: 0 };
}

const timers = () => pageState('timers', createTimers);

function startThread(): Worker | undefined {
  try {
    const thread = new Worker(URL.createObjectURL(new Blob([PROGRAM])));
    thread.onmessage = ({ data }) => timers().waiting.get(data)?.end();
    return thread;
  } catch {
    // Without a thread, the page's own timers have to do.
    return undefined;
  }
}

/** While the page is hidden, its timers run on the thread, too. */
function runAside({ due }: Timer, id: number): void {
  if (globalThis.document?.hidden !== true) return;
  pageState('timer-thread', startThread)?.postMessage({ id, ms: due - performance.now() });
}

/**
 * As `setTimeout`, but also on time in a hidden page, whose own timers wait for the next full second or longer: there, too,
 * the next way to stop a machine has to be tried soon. Returns a function that stops the timer.
 */
export function startTimer(run: () => void, ms: number): () => void {
  const { waiting } = timers();
  const id = ++timers().lastId;
  const stop = () => {
    waiting.delete(id);
    clearTimeout(ownTimer);
  };
  const end = () => {
    stop();
    run();
  };
  // Armed in any case, as the browser may end the thread.
  const ownTimer = setTimeout(end, ms);
  const timer = { due: performance.now() + ms, end };
  waiting.set(id, timer);
  runAside(timer, id);
  return stop;
}
