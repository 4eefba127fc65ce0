/*
 * Turns the error of a refused start into the result for the caller, with a code that depends on
 * which check refused. The two head temperature checks only swap the code. For detectHeadProtect
 * the plan noted for the printer also supplies the code, the message and extra args, and is handed
 * back beside the result.
 */
import {
  headProtectCode,
  normalizePrecheckFailure,
  type PrecheckFailure,
  START_CODE_HEAD_TEMP_HIGH,
  START_CODE_HEAD_TEMP_LOW,
} from '../checks/precheck-failure';
import { type HeadProtectPlan, takeHeadProtectPlan } from '../checks/precheck-notes';
import type { PrintingPrinter } from '../queue/printing-parts';

/** A refused start also says which check has refused it. */
export type StartTaskResult =
  { code: number; msg: string; taskId: string | null } | (PrecheckFailure & { taskId: null });

const codes: Readonly<Record<string, number>> = {
  detectHeadTempHigh: START_CODE_HEAD_TEMP_HIGH,
  detectHeadTemp: START_CODE_HEAD_TEMP_LOW,
};

/** Also answers the plan by which the user can have the heads made ready. */
export function normalizeStartTaskError(
  ext: PrintingPrinter,
  error: unknown,
): { result: PrecheckFailure; plan?: HeadProtectPlan } {
  const failure = normalizePrecheckFailure(ext.appContext, error);
  const { checkKey } = failure;
  if (checkKey !== 'detectHeadProtect') {
    // A check that has no entry in codes keeps the code its failure came with.
    return { result: { ...failure, code: codes[checkKey] ?? failure.code } };
  }
  const plan = takeHeadProtectPlan(ext);
  if (!plan) {
    const reason = 'startTask precheck blocked by detectHeadProtect but plan missing';
    ext.logWarn('[PV220HeadProtect]', `${reason}, fallback to plain failure`);
    return { result: failure };
  }
  const args = { ...failure.args, ...plan };
  // Here msg is the plan as JSON, not a sentence to show.
  return { result: { ...failure, code: headProtectCode(plan), msg: JSON.stringify(plan), args }, plan };
}
