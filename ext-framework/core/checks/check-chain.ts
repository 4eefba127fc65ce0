import type { DeviceExtBase } from '../base/device-ext-base';

/** One precondition of a device action. */
export interface CheckRule<E = DeviceExtBase> {
  /** Refuses the action by answering exactly true. `args` are the arguments of the action. */
  check(ext: E, args: readonly unknown[]): unknown;
  /** The check doesn't depend on those before it. Neighbours with this mark ask the machine at the same time. */
  isIndependent?: boolean;
  /** The check is about the prepared job. A mere availability check leaves it out, as the job may still be changed. */
  isOfJob?: boolean;
  /** Tells the user about the refusal. If it answers a text, that becomes the message of the failure. */
  handler?(ext: E): unknown;
  /** The native side needs no message of its own. */
  noNeedNativeToast?: boolean;
}

export type CheckRules<E = DeviceExtBase> = Readonly<Record<string, CheckRule<E>>>;

/** The checks before one action. */
export interface CheckGuard<E = DeviceExtBase> {
  /** Names of rules, in the order of checking. Names without a rule are ignored. */
  keys: readonly string[];
  rules: CheckRules<E>;
  /** Fields that replace those of the rules. */
  overrides?: Readonly<Record<string, Partial<CheckRule<E>>>>;
}

export type CheckChainResult = [
  isPassed: boolean,
  /** The name of the check that has refused. */
  key: string,
  /** The text that its handler has answered. */
  message: string | undefined,
  noNeedNativeToast: boolean,
];

export function mergeCheckRules<E>({ keys, rules, overrides = {} }: CheckGuard<E>): CheckRules<E> {
  const known = keys.filter((key) => key in rules || key in overrides);
  return Object.fromEntries(known.map((key) => [key, { ...rules[key]!, ...overrides[key] }]));
}

/** The rule at this position, and those after it that can be checked at the same time. */
function askedTogether<R extends Pick<CheckRule, 'isIndependent'>>(chain: [string, R][], at: number) {
  const end = chain.findIndex(([, { isIndependent }], place) => place >= at && !isIndependent);
  return chain.slice(at, end < 0 ? undefined : Math.max(end, at + 1));
}

/** Checks one rule after the other until one refuses. Throws if a check itself throws. */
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
        // After a refusal the other answers aren't read any more, so their failures must not count as unhandled.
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
