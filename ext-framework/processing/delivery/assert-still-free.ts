import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { assertInLan } from '../../core/checks/common-check-rules';
import { CommonError, raiseCommonError } from '../../core/checks/common-error';
import { isProcessingState } from '../../core/job/processing-state';

type ReportingExt = Parameters<typeof isProcessingState>[0];

/** To be called between a file and the order to take it: the machine would drop a job that another phone has begun since. */
export function assertStillFree(ext: ReportingExt & { readonly hasUntoldJob?: boolean }): void {
  if (isProcessingState(ext) || ext.hasUntoldJob) raiseCommonError(CommonError.BUSY);
}

/**
 * To be called before a start that the user doesn't order at that moment. Fails without the LAN, as he may have left the
 * machine, and if it has reported a flame since `begunAt`, as what the last job has left may be burning. Warnings of a mere
 * risk don't count, as a machine may repeat them all day.
 */
export function assertMayBegin(
  ext: Pick<DeviceExtBase, 'connector' | 'deviceErrorManager'>,
  { begunAt }: { begunAt: number },
): void {
  assertInLan(ext);
  const { errorModalList, flameAt, unreadFlameAt } = ext.deviceErrorManager;
  const isBurning = errorModalList.some(({ fireLevel = 0 }) => fireLevel > 0);
  if ((isBurning && flameAt >= begunAt) || unreadFlameAt >= begunAt)
    raiseCommonError(CommonError.OPERATION_FAIL);
}
