import { watch } from 'vue';
import type { Ext } from '@/ext-framework/contract/ext';
import { createLogger } from '@/main/bridge/logger';
import type { CurrentDeviceHolder } from './current-device';

const logger = createLogger('[设备管理]');

const ENDED: readonly string[] = ['CANCEL_PROCESS', 'FINISH_PROCESS'];

export interface ProcessingWatchOptions {
  findExt(instanceId: string): Ext | undefined;
  restoreTask(ext: Ext): void;
}

/** Reports the progress of the jobs that this app has uploaded, on all machines. */
export function watchProcessing(
  { deviceData }: Pick<CurrentDeviceHolder, 'deviceData'>,
  { findExt, restoreTask }: ProcessingWatchOptions,
): void {
  const known = new WeakMap<Ext, string>();
  watch(deviceData, (machines) => {
    for (const instanceId of Object.keys(machines)) {
      const ext = findExt(instanceId);
      const stage = ext?.job?.state.stage;
      if (!ext || !stage || stage === known.get(ext)) continue;
      known.set(ext, stage);
      logger.log('[初始化] 当前状态变化', instanceId, stage);
      if (!ext.hasUploadGcode) continue;
      const status = ext.handleProcessingTaskStatus?.(stage) ?? stage;
      restoreTask(ext);
      void reportTask(ext, status);
      ext.pushProcessingStatusToMessageCenter(status);
    }
  });
}

async function reportTask(ext: Ext, status: string): Promise<void> {
  try {
    await ext.generateProcessingTask(status);
    if (!ENDED.includes(status)) return;
    ext.hasUploadGcode = false;
    ext.firstStartProcess = true;
  } catch (error) {
    logger.error('[状态] 处理加工任务失败', error);
  }
}
