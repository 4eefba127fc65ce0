import type { ShallowRef } from 'vue';
import type { Ext } from '@/ext-framework/contract/ext';
import { createLogger } from '@/main/bridge/logger';

const logger = createLogger('[设备切换]');

export interface DeviceSwitcherOptions {
  currentInstanceId: ShallowRef<string>;
  findExt(instanceId: string): Ext | undefined;
  /** Gives the project's processing data the values of the new device. */
  bindProjectData(ext: Ext): void;
  resetReconnects(): void;
}

/** Changes which device is the current one. */
export class DeviceSwitcher {
  constructor(private readonly options: DeviceSwitcherOptions) {}

  switchTo(instanceId: string): void {
    const { currentInstanceId, findExt, bindProjectData, resetReconnects } = this.options;
    const old = currentInstanceId.value;
    if (instanceId === old) return;
    logger.log('[切换设备]', { 旧: old, 新: instanceId });
    if (old) findExt(old)?.onInactivate();
    currentInstanceId.value = instanceId;
    resetReconnects();
    if (!instanceId) return;
    const ext = findExt(instanceId);
    if (!ext) {
      logger.warn('[切换设备] 扩展不存在', { instanceId });
      return;
    }
    try {
      bindProjectData(ext);
    } finally {
      // Also after a failure: the device shows on the canvas where a rotary attachment lies, and frames and burns by that.
      ext.onActive();
    }
  }
}
