import { CommonError, raiseCommonError } from '../../core/checks/common-error';
import { currentProcessingState, isProcessingState } from '../../core/job/processing-state';

type ReportingExt = Parameters<typeof isProcessingState>[0];

/** Belongs between a file and the order to take it: the machine would drop the job that another phone has begun since. */
export function assertStillFree(ext: ReportingExt & { readonly hasUntoldJob?: boolean }): void {
  if (isProcessingState(ext) || ext.hasUntoldJob) raiseCommonError(CommonError.BUSY);
}

/** The machine may be at the job of another phone, which a move or a light would spoil. */
export const isAtWork = (ext: ReportingExt): boolean =>
  isProcessingState(ext) && currentProcessingState(ext) !== 'BEFORE_START';
