/** In milliseconds. A tap that has to wait this long isn't noticeably delayed. */
const SLICE = 10;

/** Lets the page do other work. A message is used, as a timer would wait longer. */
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

/** Returns a function to be awaited between the parts of long work. It lets other work run whenever a time slice is over. */
export function createPauses(firstSlice = SLICE): () => Promise<void> | undefined {
  let end = performance.now() + firstSlice;
  return () => {
    if (performance.now() < end) return undefined;
    return otherTasks().then(() => {
      end = performance.now() + SLICE;
    });
  };
}
