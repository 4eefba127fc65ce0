import type { Cm420Ext } from './cm420-ext';

/** Tells the native screens how the job goes. */
export function publishJob(ext: Cm420Ext): void {
  const { processManager: manager } = ext;
  manager.onStateChange((state) =>
    ext.emitExtMsg('ext:processing:state', { ...state, instanceId: ext.instanceId }),
  );
  manager.onStepChange((stage, { taskId }) =>
    ext.emitExtMsg('ext:processing:step', { instanceId: ext.instanceId, stage, taskId }),
  );
  manager.onTimeChange((elapsedTimeMs, { taskId }) =>
    ext.emitExtMsg('ext:processing:time', { instanceId: ext.instanceId, elapsedTimeMs, taskId }),
  );
  manager.onUploadProgressChange((progress, { taskId, stage }) =>
    ext.emitExtMsg('ext:processing:upload-progress', {
      instanceId: ext.instanceId,
      progress,
      taskId,
      stage,
    }),
  );
}
