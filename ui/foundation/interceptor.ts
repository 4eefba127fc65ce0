// biome-ignore lint/suspicious/noExplicitAny: every interceptor has arguments of its own
export type Interceptor = (...args: any[]) => unknown;

async function allows(interceptor: Interceptor, args: unknown[]): Promise<boolean> {
  try {
    return (await interceptor(...args)) !== false;
  } catch (error) {
    console.error('[ovd] an interceptor failed', error);
    return false;
  }
}

/**
 * Asks an interceptor such as `beforeClose`, and then calls either `done` or `canceled`. The answer `false`, also from a
 * promise, or a failure means a refusal.
 */
export function runInterceptor(
  interceptor: Interceptor | undefined,
  { args = [], done, canceled }: { args?: unknown[]; done: () => void; canceled?: () => void },
): void {
  if (!interceptor) done();
  else void allows(interceptor, args).then((allowed) => (allowed ? done() : canceled?.()));
}
