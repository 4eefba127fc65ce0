import { checkBeforeAction } from '@/ext-framework/core/checks/guarded-action';
import type { CheckedPrinter } from './checked-printer';
import { currentPrintMode } from './plates';
import { precheckRulesOf, uvPrecheckRules } from './precheck-rules';

export type { CheckedPrinter } from './checked-printer';

/**
 * Runs the action once the printer is ready for a print in the present mode. Fails with the rule that refuses the print. A
 * cancel by the user ends the checks at the next rule.
 */
export function prePrintingCheck<A extends unknown[], R>(
  ext: CheckedPrinter,
  action: (...args: A) => R,
  ...args: A
): Promise<Awaited<R>> {
  const ordered = ext.orders.begin('job');
  const keys = precheckRulesOf(currentPrintMode(ext));
  const rules = Object.fromEntries(
    keys.map((key) => {
      const rule = uvPrecheckRules[key];
      const check: typeof rule.check = (...about) => {
        ordered.throwIfAborted();
        return rule.check(...about);
      };
      return [key, { ...rule, check }];
    }),
  );
  const actUnlessWithdrawn = (...given: A) => {
    ordered.throwIfAborted();
    return action(...given);
  };
  return checkBeforeAction(ext, { keys, rules }, actUnlessWithdrawn, ...args);
}
