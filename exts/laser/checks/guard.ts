import { isRecord } from '@/common/records';
import { type CheckRules, mergeCheckRules, runCheckChain } from '@/ext-framework/core/checks/check-chain';
import { checkBeforeAction, checkBeforeActionSoft } from '@/ext-framework/core/checks/guarded-action';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import type { CheckedAction, DataCheckGroup, DeviceCheckKey } from './check-keys';

/** An action behind checks. Arguments may name checks to pass over in `ignoreKeys`. */
export interface ActionGuard {
  /** Runs the action when every check lets it, else fails with the code of the one that refused. */
  run<A extends unknown[], R>(
    ext: SabloMaxDevice,
    action: (...args: A) => R | Promise<R>,
    ...args: A
  ): Promise<R>;
  /** Hands the allowed action to `onPass`; answers a refusal in place of failing with it. */
  runSoft<A extends unknown[], R>(
    ext: SabloMaxDevice,
    action: (...args: A) => R,
    onPass: (action: () => R) => unknown,
    onFail: (key: string) => unknown,
    ...args: A
  ): ReturnType<typeof checkBeforeActionSoft>;
}

interface Checks {
  keys: readonly string[];
  rules: CheckRules<SabloMaxDevice>;
}

export const withCheckKeys = (...keys: DeviceCheckKey[]): ActionGuard =>
  guardBy(({ checker }) => ({ keys, rules: checker.device.rules as CheckRules<SabloMaxDevice> }));

/** By the checks that the model has for the action. */
export const withDeviceChecks = (name: CheckedAction): ActionGuard =>
  guardBy((ext) => ({
    keys: getCheckKeysByMethod(ext, name),
    rules: ext.checker.device.rules as CheckRules<SabloMaxDevice>,
  }));

/** By the checks of the job's data. */
export const withDataChecks = (group: DataCheckGroup): ActionGuard =>
  guardBy((ext) => {
    const { rules, configs } = ext.checker.data;
    return { keys: configs[group].keys(ext), rules };
  });

function guardBy(checksOf: (ext: SabloMaxDevice) => Checks): ActionGuard {
  const checksFor = (ext: SabloMaxDevice, args: unknown[]): Checks => {
    const { keys, rules } = checksOf(ext);
    const ignored = args.filter(isRecord).flatMap(({ ignoreKeys, ignoredKeys }) => ignoreKeys ?? ignoredKeys);
    return { rules, keys: keys.filter((key) => !ignored.includes(key)) };
  };
  return {
    async run(ext, action, ...args) {
      try {
        return await checkBeforeAction(ext, checksFor(ext, args), action, ...args);
      } catch (error) {
        const key = (error as { key?: unknown } | undefined)?.key;
        const code = typeof key === 'string' ? ext.resolveCheckCode(key) : undefined;
        throw code ? { code, message: `device check failed: ${code}` } : error;
      }
    },
    runSoft(ext, action, onPass, onFail, ...args) {
      return checkBeforeActionSoft(ext, checksFor(ext, args), action, onPass, onFail, ...args);
    },
  };
}

export function getCheckKeysByMethod(ext: SabloMaxDevice, name: CheckedAction): readonly DeviceCheckKey[] {
  const { keys } = ext.checker.device.configs[name];
  return typeof keys === 'function' ? keys(ext) : keys;
}

export interface Availability {
  available: boolean;
  /** The check that refused. */
  failedKey?: string;
}

/** Tells the user what keeps the machine from it, if anything does. */
export async function checkDeviceAvailability(
  ext: SabloMaxDevice,
  keys: readonly string[],
): Promise<Availability> {
  const rules = ext.checker.device.rules as CheckRules<SabloMaxDevice>;
  const refusal = await runCheckChain(ext, mergeCheckRules({ keys, rules }));
  return refusal ? { available: false, failedKey: refusal.key } : { available: true };
}

export async function runDeviceChecks(ext: SabloMaxDevice, keys: readonly string[]): Promise<boolean> {
  return (await checkDeviceAvailability(ext, keys)).available;
}
