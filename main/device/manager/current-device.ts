import { computed, shallowRef } from 'vue';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { Ext } from '@/ext-framework/contract/ext';
import { createLogger } from '@/main/bridge/logger';
import type { DeviceConnector } from '../connector/device-connector';
import { type ConnectStatus, SessionRegistry } from './session-registry';

const logger = createLogger('[当前设备]');

const CHANGE_COUNT = 10_000;

export type DeviceData = DeviceInfo & { instanceId?: string };

/** The device that the app works with. */
export class CurrentDeviceHolder {
  readonly sessionRegistry = new SessionRegistry();
  /** The empty text while there is none. */
  readonly currentInstanceId = shallowRef('');
  /** Counts the changes that extensions announce, so that everything computed from them is computed again. */
  private readonly changes = shallowRef(1);
  private readonly dataByInstance: Record<string, DeviceData> = {};
  /** Devices of a user who has signed out. What they still report must not be shown to the next user. */
  private readonly forgotten = new Set<string>();

  constructor(private readonly findExt: (instanceId: string) => Ext | undefined) {}

  readonly ext = computed(() => {
    void this.changes.value;
    return this.findExt(this.currentInstanceId.value);
  });

  readonly extId = computed(() => this.ext.value?.id ?? '');

  readonly deviceInfo = computed<DeviceInfo>(() => {
    void this.changes.value;
    return { ...this.ext.value?.deviceInfo };
  });

  readonly currentStatus = computed(() => {
    const { currentStatus } = this.deviceInfo.value;
    logger.log('[状态] currentStatus', currentStatus);
    return currentStatus;
  });

  readonly connected = computed(() => {
    void this.changes.value;
    const connector = this.ext.value?.connector as DeviceConnector | undefined;
    const isConnected = connector?.reactiveConnected ?? false;
    logger.log('[状态] connected', isConnected);
    return isConnected;
  });

  /** Whether any device is connected. */
  readonly hasConnected = computed(() => this.sessionRegistry.connectedExts.size > 0);

  readonly isProcessing = computed(() => {
    const ext = this.ext.value;
    void this.changes.value;
    if (!ext || !this.connected.value || !this.currentStatus.value) return false;
    return ext.isInPVProcessing ?? ext.isInProcessing;
  });

  readonly isFraming = computed(() => this.connected.value && this.currentStatus.value === 'FRAME_WORKING');

  /** The last data of every device, by instance id. */
  readonly deviceData = computed(() => {
    void this.changes.value;
    return { ...this.dataByInstance };
  });

  /** The status that was stored last, of any device of this user. */
  get latestConnectStatus(): ConnectStatus | undefined {
    void this.changes.value;
    const { latestConnectStatus, latestInstanceId } = this.sessionRegistry;
    return this.forgotten.has(latestInstanceId) ? undefined : latestConnectStatus;
  }

  /** For devices that have left the account, or whose user has signed out. */
  protected forgetData(instanceIds = Object.keys(this.dataByInstance)): void {
    for (const instanceId of instanceIds) {
      delete this.dataByInstance[instanceId];
      this.forgotten.add(instanceId);
    }
    this.announceChange();
  }

  updateCurrentData(data: DeviceData, instanceId = this.currentInstanceId.value): void {
    if (instanceId && data.instanceId && data.instanceId !== instanceId) {
      const facts = { targetInstanceId: instanceId, instanceId: data.instanceId };
      logger.error('[状态] 更新设备数据失败，instanceId 不一致', facts);
      return;
    }
    const isInUse = instanceId === this.currentInstanceId.value || this.findExt(instanceId)?.connected;
    if (this.forgotten.has(instanceId) && !isInUse) return;
    this.forgotten.delete(instanceId);
    if (instanceId) this.dataByInstance[instanceId] = data;
    this.announceChange();
  }

  private announceChange(): void {
    this.changes.value = (this.changes.value + 1) % CHANGE_COUNT;
  }
}
