import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { type ActionGuard, type CheckedExt, guardsOf } from '@/ext-framework/core/checks/guard';
import { MOVE } from '@/ext-framework/core/runs/machine-run';
import type { CheckedAction, DataCheckGroup, DeviceCheckKey } from './check-keys';

export const { withCheckKeys, withDeviceChecks, withDataChecks } = guardsOf<
  CheckedAction,
  DataCheckGroup,
  DeviceCheckKey
>();

/**
 * For a run of that kind. Its checks may ask the machine: if the run is cancelled meanwhile, or the user leaves the machine,
 * nothing begins.
 */
export function runUnlessCancelled<T>(
  guard: ActionGuard,
  ext: CheckedExt,
  kind: string,
  action: () => Promise<T>,
): Promise<T> {
  const isCancelled = ext.runs.watchCancel(kind);
  return guard.run(ext, () => {
    if (isCancelled()) raiseCommonError(CommonError.OPERATION_FAIL);
    return action();
  });
}

/**
 * As `runUnlessCancelled`, for moves of the head. Also fails when the phone has slept during the checks, as somebody may
 * have a hand in the machine by now.
 */
export async function moveUnlessCancelled<T>(
  guard: ActionGuard,
  ext: CheckedExt,
  action: () => Promise<T>,
): Promise<T> {
  const check = () => runUnlessCancelled(guard, ext, MOVE, async () => undefined);
  await ext.runs.aheadOfMove(check);
  return action();
}
