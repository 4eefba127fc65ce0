import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { assertInLan } from '../../core/checks/common-check-rules';
import { CommonError, raiseCommonError } from '../../core/checks/common-error';
import { isProcessingState } from '../../core/job/processing-state';

type ReportingExt = Parameters<typeof isProcessingState>[0];

/** Belongs between a file and the order to take it: the machine would drop the job that another phone has begun since. */
export function assertStillFree(ext: ReportingExt & { readonly hasUntoldJob?: boolean }): void {
  if (isProcessingState(ext) || ext.hasUntoldJob) raiseCommonError(CommonError.BUSY);
}

/**
 * Belongs ahead of a start that no user orders at that moment: with the LAN he may have left the machine, and what the last
 * job has left may burn. Of a mere risk a machine may warn all day.
 */
export function assertMayBegin(
  ext: Pick<DeviceExtBase, 'connector' | 'deviceErrorManager'>,
  { begunAt }: { begunAt: number },
): void {
  assertInLan(ext);
  const { errorModalList, flameAt } = ext.deviceErrorManager;
  const isBurning = errorModalList.some(({ fireLevel = 0 }) => fireLevel > 0);
  if (isBurning && flameAt >= begunAt) raiseCommonError(CommonError.OPERATION_FAIL);
}
