import { isRecord } from '@/common/records';
import type { DeviceExtBase } from '../base/device-ext-base';
import { type CheckRule, type CheckRules, mergeCheckRules, runCheckChain } from './check-chain';
import { checkBeforeAction, checkBeforeActionSoft } from './guarded-action';

export interface CheckTable<E> {
  readonly rules: CheckRules<E>;
  /** For each action, the names of its checks in the order of checking. */
  readonly configs: Readonly<Record<string, { readonly keys: CheckKeys<E> }>>;
  /** Reads the values again on which these checks depend. */
  beforeCheck?(ext: E, keys: readonly string[]): Promise<unknown>;
}

export type CheckKeys<E, K extends string = string> = readonly K[] | ((ext: E) => readonly K[]);

/** The checks of a model: those of the machine before an action, and those of the data of a job. */
export interface ExtChecker<E> {
  readonly device: CheckTable<E>;
  readonly data: CheckTable<E>;
}

/** An extension with checks. Those of each model are written for its own class. */
export interface CheckedExt extends DeviceExtBase {
  readonly checker: ExtChecker<never>;
}

/** An action with checks before it. `ignoreKeys` in the arguments names checks to leave out. */
export interface ActionGuard {
  /** Runs the action if no check refuses. Otherwise throws with the code of the check that has refused. */
  run<A extends unknown[], R>(
    ext: CheckedExt,
    action: (...args: A) => R | Promise<R>,
    ...args: A
  ): Promise<R>;
  /** Passes the allowed action to `onPass`. A refusal is answered, not thrown. */
  runSoft<A extends unknown[], R>(
    ext: CheckedExt,
    action: (...args: A) => R,
    onPass: (action: () => R) => unknown,
    onFail: (key: string) => unknown,
    ...args: A
  ): ReturnType<typeof checkBeforeActionSoft>;
}

/** The guards for a line of machines, with the names of its actions and checks. */
export function guardsOf<Action extends string, DataGroup extends string, Key extends string>() {
  return {
    withCheckKeys: (...keys: Key[]) => guardBy((ext) => ({ keys, rules: rulesOf(ext) })),
    /** Uses the checks that the model has for the action. */
    withDeviceChecks: (name: Action) =>
      guardBy((ext) => ({
        keys: checkKeysOf(ext, 'device', name),
        rules: rulesOf(ext),
        beforeCheck: (keys) => ext.checker.device.beforeCheck?.(ext as never, keys),
      })),
    /** Uses the checks of the job's data. */
    withDataChecks: (group: DataGroup) =>
      guardBy((ext) => ({ keys: checkKeysOf(ext, 'data', group), rules: rulesOf(ext, 'data') })),
  };
}

export const getCheckKeysByMethod = (ext: CheckedExt, action: string) =>
  checkKeysOf(ext, 'device', action, 'getCheckKeysByMethod');

function checkKeysOf(
  ext: CheckedExt,
  table: keyof CheckedExt['checker'],
  name: string,
  caller = `${table}Check`,
): readonly string[] {
  const { configs } = ext.checker[table];
  if (!Object.hasOwn(configs, name)) throw new Error(`[${caller}]: ${name} not found`);
  const { keys } = configs[name]!;
  return typeof keys === 'function' ? keys(ext as never) : keys;
}

const rulesOf = ({ checker }: CheckedExt, table: keyof CheckedExt['checker'] = 'device') =>
  checker[table].rules as CheckRules<CheckedExt>;

interface Checks {
  keys: readonly string[];
  rules: CheckRules<CheckedExt>;
  beforeCheck?(keys: readonly string[]): Promise<unknown> | undefined;
}

function guardBy(checksOf: (ext: CheckedExt) => Checks): ActionGuard {
  const checksFor = async (ext: CheckedExt, args: unknown[]): Promise<Checks> => {
    const { keys, rules, beforeCheck } = checksOf(ext);
    const ignored = args.filter(isRecord).flatMap(({ ignoreKeys, ignoredKeys }) => ignoreKeys ?? ignoredKeys);
    const asked = keys.filter((key) => !ignored.includes(key));
    await beforeCheck?.(asked);
    return { rules, keys: asked };
  };
  return {
    async run(ext, action, ...args) {
      try {
        return await checkBeforeAction(ext, await checksFor(ext, args), action, ...args);
      } catch (error) {
        const key = (error as { key?: unknown } | undefined)?.key;
        const code = typeof key === 'string' ? ext.resolveCheckCode(key) : undefined;
        throw code ? { code, message: `device check failed: ${code}` } : error;
      }
    },
    async runSoft(ext, action, onPass, onFail, ...args) {
      return checkBeforeActionSoft(ext, await checksFor(ext, args), action, onPass, onFail, ...args);
    },
  };
}

export interface Availability {
  available: boolean;
  /** The check that has refused. */
  failedKey?: string;
}

/** Tells the user if the machine isn't available, and why. */
export async function checkDeviceAvailability(
  ext: CheckedExt,
  keys: readonly string[],
): Promise<Availability> {
  const [available, failedKey] = await runCheckChain(ext, mergeCheckRules({ keys, rules: rulesOf(ext) }));
  return available ? { available } : { available, failedKey };
}

/** Whether no check refuses. With codes the user gets no message, and a refusal is answered by its code. */
export function runDeviceChecks(ext: CheckedExt, keys: readonly string[]): Promise<boolean>;
export function runDeviceChecks(
  ext: CheckedExt,
  keys: readonly string[],
  codes: Readonly<Partial<Record<string, string>>>,
): Promise<true | string>;
export async function runDeviceChecks(
  ext: CheckedExt,
  keys: readonly string[],
  codes?: Readonly<Partial<Record<string, string>>>,
): Promise<boolean | string> {
  if (!codes) return (await checkDeviceAvailability(ext, keys)).available;
  for (const [key, rule] of Object.entries(mergeCheckRules({ keys, rules: rulesOf(ext) }))) {
    if (await refuses(ext, rule)) return codes[key] ?? key;
  }
  return true;
}

/** A check that throws counts as a refusal. */
async function refuses(ext: CheckedExt, rule: CheckRule<CheckedExt>): Promise<boolean> {
  try {
    return (await rule.check(ext, [])) === true;
  } catch {
    return true;
  }
}
