interface Stay {
  readonly printer: object;
  uses: number;
  readonly over: Promise<void>;
  end(): void;
}

let stay: Stay | undefined;

function enter(printer: object): Stay {
  let end = () => {};
  const over = new Promise<void>((resolve) => {
    end = resolve;
  });
  return { printer, uses: 0, over, end };
}

/**
 * All UV printers share the folder for scans, in which the phone's kit would else read the parameters or pictures of
 * another one. What one printer does there goes on side by side; the next printer waits for its end.
 */
export async function inScanFolder<T>(
  printer: object,
  work: () => Promise<T>,
  signal?: AbortSignal,
): Promise<T> {
  const aborted = new Promise<void>((resolve) =>
    signal?.addEventListener('abort', () => resolve(), { once: true }),
  );
  signal?.throwIfAborted();
  while (stay && stay.printer !== printer) {
    await Promise.race([stay.over, aborted]);
    signal?.throwIfAborted();
  }
  stay ??= enter(printer);
  const own = stay;
  own.uses++;
  try {
    return await work();
  } finally {
    if (--own.uses === 0) {
      stay = undefined;
      own.end();
    }
  }
}
