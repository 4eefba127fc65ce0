import { failureText } from '@/common/failure-text';
import type { Borrowed } from '@/ext-framework/core/runs/borrowed';
import type { UvPrinter } from '../uv-printer';

interface ModeWork<T> {
  work(): Promise<T>;
  // Both answer whether the printer has heard that it is to leave the mode.
  finish(): Promise<boolean>;
  cancel(): Promise<boolean>;
}

/**
 * Does some work in a mode of the printer. If the printer hasn't heard of the end, it is told again, at the latest after the
 * next connection.
 */
export async function runInMode<T>(
  ext: UvPrinter,
  mode: Borrowed<boolean>,
  { work, finish, cancel }: ModeWork<T>,
): Promise<T> {
  const run = ext.runs.begin(`mode ${mode.name}`, { second: 'beside' });
  const end = async (hasLeft: boolean) => {
    // The printer was told through the cloud, and the order to begin may still arrive through the LAN.
    if (hasLeft && ext.deviceInfo.localConnected === false) run.owe(mode.name);
    else if (hasLeft) run.keep(mode.name);
    const ended = run
      .end()
      .catch((error) => ext.logError('[pv220][mode]', mode.name, 'goes on', failureText(error)));
    // The caller needn't wait for a printer that doesn't react.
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
