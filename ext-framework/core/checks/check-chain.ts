import type { DeviceExtBase } from '../base/device-ext-base';

/** One precondition of a device action. */
export interface CheckRule<E = DeviceExtBase> {
  /** Refuses the action with exactly true. `args` are the arguments of the action. */
  check(ext: E, args: readonly unknown[]): unknown;
  /** It needs nothing of the checks before it: such neighbours ask the machine side by side. */
  isIndependent?: boolean;
  /** It judges the prepared job, which may still be made anew behind a mere check. */
  isOfJob?: boolean;
  /** Tells the user about the refusal; a text in return becomes the message of the failure. */
  handler?(ext: E): unknown;
  /** The native side shows no message of its own. */
  noNeedNativeToast?: boolean;
}

export type CheckRules<E = DeviceExtBase> = Readonly<Record<string, CheckRule<E>>>;

/** What guards one action. */
export interface CheckGuard<E = DeviceExtBase> {
  /** Names of rules, in the order of checking; names without a rule are passed over. */
  keys: readonly string[];
  rules: CheckRules<E>;
  /** Fields that replace those of the rules. */
  overrides?: Readonly<Record<string, Partial<CheckRule<E>>>>;
}

export type CheckChainResult = [
  isPassed: boolean,
  /** The name of the check that refused. */
  key: string,
  /** What its handler has to say. */
  message: string | undefined,
  noNeedNativeToast: boolean,
];

export function mergeCheckRules<E>({ keys, rules, overrides = {} }: CheckGuard<E>): CheckRules<E> {
  const known = keys.filter((key) => key in rules || key in overrides);
  return Object.fromEntries(known.map((key) => [key, { ...rules[key]!, ...overrides[key] }]));
}

/** The rule at that place, and those behind it that need not wait for it. */
function askedTogether<R extends Pick<CheckRule, 'isIndependent'>>(chain: [string, R][], at: number) {
  const end = chain.findIndex(([, { isIndependent }], place) => place >= at && !isIndependent);
  return chain.slice(at, end < 0 ? undefined : Math.max(end, at + 1));
}

/** Checks one rule after the other until one refuses. Fails when a check does. */
export async function runCheckChain<E extends DeviceExtBase>(
  ext: E,
  rules: CheckRules<E>,
  args: readonly unknown[] = [],
): Promise<CheckChainResult> {
  const chain = Object.entries(rules);
  const answers = new Map<string, Promise<unknown>>();
  for (const [at, [key, rule]] of chain.entries()) {
    ext.logInfo(`开始检测 ${key}`);
    try {
      const due = answers.has(key) ? [] : askedTogether(chain, at);
      for (const [name, next] of due) {
        const answer = (async () => next.check(ext, args))();
        answers.set(name, answer);
        // Behind a refusal nobody waits for it.
        answer.catch(() => undefined);
      }
      if ((await answers.get(key)) !== true) continue;
      const text = await rule.handler?.(ext);
      const message = typeof text === 'string' ? text.trim() : '';
      ext.logInfo(`检测 ${key} 失败`);
      return [false, key, message || undefined, rule.noNeedNativeToast ?? false];
    } catch (error) {
      ext.logInfo(`检测 ${key} 出错`, error);
      throw new Error('check failed', { cause: error });
    }
  }
  return [true, '', undefined, false];
}
