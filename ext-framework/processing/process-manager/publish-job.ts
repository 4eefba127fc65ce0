/*
 * Forwards a job's four kinds of notice as extension messages, each marked with the `instanceId`
 * of the ext.
 */
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import type { ProcessState } from './process-state';

type JobNotices = Pick<
  ProcessState,
  'onStateChange' | 'onStepChange' | 'onTimeChange' | 'onUploadProgressChange'
>;

/** Tells the native screens the present state of the job, and each change of it. */
export function publishJob(ext: DeviceExtBase, job: JobNotices): void {
  job.onStateChange((state) => {
    // The id stands after the spread, so the ext's own `instanceId` wins over one in the state. It
    // is read anew at each notice, not once when subscribing.
    ext.emitExtMsg('ext:processing:state', { ...state, instanceId: ext.instanceId });
  });
  job.onStepChange((stage, { taskId }) => {
    ext.emitExtMsg('ext:processing:step', { instanceId: ext.instanceId, stage, taskId });
  });
  job.onTimeChange((elapsedTimeMs, { taskId }) => {
    ext.emitExtMsg('ext:processing:time', { instanceId: ext.instanceId, elapsedTimeMs, taskId });
  });
  job.onUploadProgressChange((progress, { taskId, stage }) => {
    const { instanceId } = ext;
    ext.emitExtMsg('ext:processing:upload-progress', { instanceId, progress, taskId, stage });
  });
}
