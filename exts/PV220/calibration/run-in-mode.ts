import { failureText } from '@/common/failure-text';
import type { Borrowed } from '@/ext-framework/core/runs/borrowed';
import type { UvPrinter } from '../uv-printer';

interface ModeWork<T> {
  work(): Promise<T>;
  // Each answers whether the printer has heard that it is to leave the mode.
  finish(): Promise<boolean>;
  cancel(): Promise<boolean>;
}

/** A printer that has not heard of the end is told again, at the latest after the next connection. */
export async function runInMode<T>(
  ext: UvPrinter,
  mode: Borrowed<boolean>,
  { work, finish, cancel }: ModeWork<T>,
): Promise<T> {
  const run = ext.runs.begin(`mode ${mode.name}`, { second: 'beside' });
  const end = async (hasLeft: boolean) => {
    // The cloud has told it, and the order to begin may still come by the LAN.
    if (hasLeft && ext.deviceInfo.localConnected === false) run.owe(mode.name);
    else if (hasLeft) run.keep(mode.name);
    const ended = run
      .end()
      .catch((error) => ext.logError('[pv220][mode]', mode.name, 'goes on', failureText(error)));
    // Who waits for the result need not wait for a printer that doesn't listen.
    if (hasLeft) await ended;
  };
  let result: T;
  try {
    await run.borrow(mode, true);
    result = await work();
  } catch (error) {
    await end(await cancel());
    throw error;
  }
  await end(await finish());
  return result;
}
