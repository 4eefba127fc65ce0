/*
 * Binds both tables of check rules to the guarded action, so that callers pass only names; for a
 * name in both, commonCheckRules wins.
 */
import type { ActionChecks } from '../base/parts';
import { commonCheckRules } from './common-check-rules';
import { CheckCode } from './common-error';
import { checkBeforeAction } from './guarded-action';
import { preProcessChecks } from './pre-process-checks';

const rules = { ...preProcessChecks, ...commonCheckRules };

export const actionChecks: ActionChecks = {
  run: (ext, keys) => checkBeforeAction(ext, { keys, rules }),
  codeOf: (checkName) => CheckCode[checkName],
};
