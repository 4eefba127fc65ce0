import { watch } from 'vue';
import type { Ext } from '@/ext-framework/contract/ext';
import { createLogger } from '@/main/bridge/logger';
import type { CurrentDeviceHolder } from './current-device';

const logger = createLogger('[设备管理]');

const ENDED: readonly string[] = ['CANCEL_PROCESS', 'FINISH_PROCESS'];

/** Reports how the job that this app has uploaded goes on. */
export function watchProcessing(device: CurrentDeviceHolder, restoreTask: (ext: Ext) => void): void {
  watch(device.currentStatus, (currentStatus) => {
    logger.log('[初始化] 当前状态变化', currentStatus);
    const ext = device.ext.value;
    if (!ext?.hasUploadGcode || !currentStatus) return;
    const status = ext.handleProcessingTaskStatus?.(currentStatus) ?? currentStatus;
    restoreTask(ext);
    void reportTask(ext, status);
    ext.pushProcessingStatusToMessageCenter(status);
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
