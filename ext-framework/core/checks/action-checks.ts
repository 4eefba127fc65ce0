import type { ActionChecks } from '../base/parts';
import { CheckCode } from './common-error';
import { checkBeforeAction } from './guarded-action';
import { preProcessChecks } from './pre-process-checks';

export const actionChecks: ActionChecks = {
  checkJob: (ext, keys) => checkBeforeAction(ext, { keys, rules: preProcessChecks }, () => undefined),
  codeOf: (checkName) => CheckCode[checkName],
};
