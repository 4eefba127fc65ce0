export interface EventTurns {
  /** Resolves after the events that wait now. */
  next(): Promise<void>;
  end(): void;
}

/** Lets a long loop give way to waiting events. A timer would cost 4 ms each time. */
export function createEventTurns(): EventTurns {
  const { port1, port2 } = new MessageChannel();
  let resume = () => {};
  port1.onmessage = () => resume();
  return {
    next: () =>
      new Promise((resolve) => {
        resume = resolve;
        port2.postMessage(null);
      }),
    end: () => port1.close(),
  };
}
