import type { ProcessDefinition } from '../../contract/definition';
import type { DeviceInfo } from '../../contract/device-info';
import { FRAMING_STATES, jobStages, movingStages } from '../../contract/job-stages';

interface ReportingExt {
  readonly config?: { readonly process?: Pick<ProcessDefinition, 'processingStateMap'> };
  readonly deviceInfo: DeviceInfo;
  readonly measuring?: boolean;
  /** The job that a laser last reported. */
  readonly realtimeTaskId?: string;
  /** The laser has begun to warm up while it had no job. */
  readonly isWarmingAhead?: boolean;
}

/**
 * The machine state that the device's status word means. Models without a table report machine states. Undefined for a word
 * that the model's table doesn't have.
 */
export function mapProcessingState(ext: Pick<ReportingExt, 'config'>, status?: string): string | undefined {
  const states = ext.config?.process?.processingStateMap ?? {};
  if (status === undefined || status === 'DISCONNECT' || Object.keys(states).length === 0) return status;
  return Object.hasOwn(states, status) ? states[status] : undefined;
}

export function currentProcessingState(ext: ReportingExt): string | undefined {
  return mapProcessingState(ext, ext.deviceInfo.currentStatus);
}

/** A laser may also warm up before it gets a job. If it counted as busy then, that job would be refused. */
export const warmsWithoutJob = (ext: ReportingExt): boolean =>
  currentProcessingState(ext) === 'HEAT_STARTED' && ext.isWarmingAhead === true && !ext.realtimeTaskId;

export function isProcessingState(ext: ReportingExt): boolean {
  return !ext.measuring && !warmsWithoutJob(ext) && jobStages.includes(currentProcessingState(ext) ?? '');
}

/** The user must not reach into the machine now. */
export const isMovingByState = (ext: ReportingExt): boolean =>
  movingStages.includes(currentProcessingState(ext) ?? '');

/** A job of any phone has begun. A move or a change of the light would spoil it. */
export const isAtWork = (ext: ReportingExt): boolean =>
  isProcessingState(ext) && currentProcessingState(ext) !== 'BEFORE_START';

/** Every model reports framing by the same name. */
export function isFramingState({ deviceInfo }: ReportingExt): boolean {
  return Boolean(deviceInfo.connected) && FRAMING_STATES.includes(deviceInfo.currentStatus ?? '');
}
