import { reactive, shallowReactive, shallowRef } from 'vue';
import { matchInstanceId } from '@/common/instance-id';
import type { Ext } from '@/ext-framework/contract/ext';
import { createLogger } from '@/main/bridge/logger';

const logger = createLogger('[会话注册表]');

export interface ConnectStatus {
  /** Cloud id of the device. */
  id: string;
  ip: string;
  connected: boolean;
  localConnected: boolean;
  cloudConnected: boolean;
}

export function registrationKey({ ip, id }: { ip: string; id: string }): string {
  return `${ip}-${id}`;
}

/** Addresses hold no "-". */
const deviceIdOf = (key: string) => key.slice(key.indexOf('-') + 1);

/** Which extension is wired to which device, and how each device is connected. All of it is observable. */
export class SessionRegistry {
  /** By address, "-" and cloud id of the device. */
  readonly connectedExts = shallowReactive(new Map<string, Ext>());
  /** By instance id. */
  readonly connectStatus: Record<string, ConnectStatus> = reactive({});
  /** Devices that were lost while they had a job. The user may have to stop it, whatever device he has turned to since. */
  readonly lostAtWork = new Set<Ext>();
  private readonly latest = shallowRef<ConnectStatus>();
  /** The device whose status was stored last. */
  latestInstanceId = '';
  private readonly keyToInstanceId = new Map<string, string>();

  /** The status that was stored last, of any device. */
  get latestConnectStatus(): ConnectStatus | undefined {
    return this.latest.value;
  }

  register(key: string, ext: Ext): void {
    const { instanceId } = ext;
    logger.log('登记会话', { connectKey: key, instanceId });
    this.forgetOtherKeys(key, ext);
    this.lostAtWork.delete(ext);
    this.connectedExts.set(key, ext);
    this.keyToInstanceId.set(key, instanceId);
  }

  /** The extension that is connected to a device, even if the device has got a new address since. */
  find(key: string): Ext | undefined {
    const ext = this.connectedExts.get(key);
    const deviceId = deviceIdOf(key);
    if (ext || !deviceId) return ext;
    return [...this.connectedExts].find(([registered]) => deviceIdOf(registered) === deviceId)?.[1];
  }

  isRegistered(ext: Ext): boolean {
    return [...this.connectedExts.values()].includes(ext);
  }

  /** If `ext` is given, its status is removed even when nothing is registered under the key any more. */
  remove(key: string, ext = this.connectedExts.get(key)): void {
    const instanceId = this.keyToInstanceId.get(key) ?? ext?.instanceId;
    this.forget(key);
    if (ext) this.forgetOtherKeys(key, ext);
    const removedKeys = instanceId ? this.dropStatusOf(instanceId) : [];
    if (ext) logger.log('摘除会话', { connectKey: key, instanceId, removedKeys });
    else logger.warn('摘除会话失败，可能不存在', { connectKey: key });
  }

  removeByDeviceId(deviceId: string): void {
    const id = deviceId.trim();
    if (!id) return;
    for (const key of [...this.connectedExts.keys()]) if (deviceIdOf(key) === id) this.remove(key);
  }

  updateStatus(instanceId: string, status: ConnectStatus): void {
    this.latest.value = status;
    this.latestInstanceId = instanceId;
    for (const key of Object.keys(this.connectStatus)) {
      if (key === instanceId || !matchInstanceId(key, instanceId)) continue;
      logger.warn('清理同设备残留连接状态快照', { 残留: key, 保留: instanceId });
      delete this.connectStatus[key];
    }
    this.connectStatus[instanceId] = status;
  }

  /** A device with a new address must not stay registered at its old one. */
  private forgetOtherKeys(key: string, ext: Ext): void {
    for (const [oldKey, registered] of [...this.connectedExts]) {
      if (registered === ext && oldKey !== key) this.forget(oldKey);
    }
  }

  private forget(key: string): void {
    this.connectedExts.delete(key);
    this.keyToInstanceId.delete(key);
  }

  private dropStatusOf(instanceId: string): string[] {
    const keys = Object.keys(this.connectStatus).filter(
      (key) => key === instanceId || matchInstanceId(key, instanceId),
    );
    for (const key of keys) delete this.connectStatus[key];
    return keys;
  }
}
