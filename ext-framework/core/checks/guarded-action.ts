import type { DeviceExtBase } from '../base/device-ext-base';
import { type CheckChainResult, type CheckGuard, mergeCheckRules, runCheckChain } from './check-chain';

/** How a guarded action fails: -1 when a check has refused it, -2 when a check itself has thrown. */
export type CheckFailure = { code: -1; message: string; key: string } | { code: -2; message: string };

interface CheckRefusal {
  /** The name of the check. */
  key: string;
  message: string;
  noNeedNativeToast: boolean;
}

function refusalOf([isPassed, key, text, noNeedNativeToast]: CheckChainResult): CheckRefusal | undefined {
  if (isPassed) return undefined;
  return { key, message: noNeedNativeToast ? '' : (text ?? `${key}检测失败`), noNeedNativeToast };
}

/**
 * Runs the action, if there is one, when no check refuses. Throws a `CheckFailure` otherwise. If the second argument of the
 * action is a function, it is called first.
 */
export async function checkBeforeAction<E extends DeviceExtBase, A extends unknown[], R>(
  ext: E,
  guard: CheckGuard<E>,
  action: (...args: A) => R = () => undefined as R,
  ...args: A
): Promise<Awaited<R>> {
  let refusal: CheckRefusal | undefined;
  try {
    refusal = refusalOf(await runCheckChain(ext, mergeCheckRules(guard), args));
    const [, prepare] = args;
    if (!refusal && typeof prepare === 'function') await prepare();
  } catch (error) {
    ext.logInfo('check failed', error);
    throw { code: -2, message: '检测异常' } satisfies CheckFailure;
  }
  if (refusal) {
    const { message, key } = refusal;
    throw { code: -1, message, key } satisfies CheckFailure;
  }
  return await action(...args);
}

/** Passes the allowed action to `run`. A refusal is answered, not thrown. */
export async function checkBeforeActionSoft<E extends DeviceExtBase, A extends unknown[], R>(
  ext: E,
  guard: CheckGuard<E>,
  action: (...args: A) => R,
  run: (action: () => R) => unknown,
  onRefused: (key: string) => unknown,
  ...args: A
): Promise<(CheckRefusal & { code: -1 }) | undefined> {
  const refusal = refusalOf(await runCheckChain(ext, mergeCheckRules(guard), args));
  if (refusal) {
    await onRefused(refusal.key);
    return { code: -1, ...refusal };
  }
  await run(() => action(...args));
  return undefined;
}

/** Answers a pair: an empty text and the action's result, or false and the name of the check that has refused. */
export async function createCheckWithExecute<E extends DeviceExtBase, A extends unknown[], R>(
  ext: E,
  guard: CheckGuard<E>,
  action: (...args: A) => R,
  ...args: A
): Promise<['', Awaited<R>] | [false, string]> {
  try {
    const [isPassed, key] = await runCheckChain(ext, mergeCheckRules(guard));
    if (isPassed) return ['', await action(...args)];
    ext.log('check failed');
    return [false, key];
  } catch (error) {
    ext.log('createCheckWithExecute error', error);
    throw new Error('createCheckWithCallback error', { cause: error });
  }
}
