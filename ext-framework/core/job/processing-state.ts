import type { ProcessDefinition } from '../../contract/definition';
import type { DeviceInfo } from '../../contract/device-info';
import { FRAMING_STATES, jobStages, movingStages } from '../../contract/job-stages';

interface ReportingExt {
  readonly config?: { readonly process?: Pick<ProcessDefinition, 'processingStateMap'> };
  readonly deviceInfo: DeviceInfo;
  readonly measuring?: boolean;
  /** The job that a laser last reported. */
  readonly realtimeTaskId?: string;
  /** Its laser began to get warm while it had no job. */
  readonly isWarmingAhead?: boolean;
}

/**
 * The machine state behind a status word of the device. Models without a table report machine states; a word
 * that a model's table lacks has no translation.
 */
export function mapProcessingState(ext: Pick<ReportingExt, 'config'>, status?: string): string | undefined {
  const states = ext.config?.process?.processingStateMap ?? {};
  if (status === undefined || status === 'DISCONNECT' || Object.keys(states).length === 0) return status;
  return Object.hasOwn(states, status) ? states[status] : undefined;
}

export function currentProcessingState(ext: ReportingExt): string | undefined {
  return mapProcessingState(ext, ext.deviceInfo.currentStatus);
}

/** A laser may also get warm ahead of its job, which would be refused if it counted as at work. */
export const warmsWithoutJob = (ext: ReportingExt): boolean =>
  currentProcessingState(ext) === 'HEAT_STARTED' && ext.isWarmingAhead === true && !ext.realtimeTaskId;

export function isProcessingState(ext: ReportingExt): boolean {
  return !ext.measuring && !warmsWithoutJob(ext) && jobStages.includes(currentProcessingState(ext) ?? '');
}

/** No hand belongs into the machine now. */
export const isMovingByState = (ext: ReportingExt): boolean =>
  movingStages.includes(currentProcessingState(ext) ?? '');

/** Its job has begun, whichever phone's it is: a move or a light would spoil it. */
export const isAtWork = (ext: ReportingExt): boolean =>
  isProcessingState(ext) && currentProcessingState(ext) !== 'BEFORE_START';

/** Framing is reported by its own name on every model. */
export function isFramingState({ deviceInfo }: ReportingExt): boolean {
  return Boolean(deviceInfo.connected) && FRAMING_STATES.includes(deviceInfo.currentStatus ?? '');
}
