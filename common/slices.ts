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

/** Awaited between the parts of long work, it lets others come first whenever a slice is over. */
export function createPauses(firstSlice = SLICE): () => Promise<void> | undefined {
  let end = performance.now() + firstSlice;
  return () => {
    if (performance.now() < end) return undefined;
    return otherTasks().then(() => {
      end = performance.now() + SLICE;
    });
  };
}
