import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { type ActionGuard, type CheckedExt, guardsOf } from '@/ext-framework/core/checks/guard';
import { MOVE } from '@/ext-framework/core/runs/machine-run';
import type { CheckedAction, DataCheckGroup, DeviceCheckKey } from './check-keys';

export const { withCheckKeys, withDeviceChecks, withDataChecks } = guardsOf<
  CheckedAction,
  DataCheckGroup,
  DeviceCheckKey
>();

/** For a run of that kind. Its checks may ask the machine: once it is cancelled or left meanwhile, nothing begins. */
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

/** The same for moves of the head. By the time the phone wakes somebody may have a hand in the machine, too. */
export async function moveUnlessCancelled<T>(
  guard: ActionGuard,
  ext: CheckedExt,
  action: () => Promise<T>,
): Promise<T> {
  const check = () => runUnlessCancelled(guard, ext, MOVE, async () => undefined);
  await ext.runs.aheadOfMove(check);
  return action();
}
