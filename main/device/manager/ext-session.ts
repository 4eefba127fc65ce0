import { failureRecord } from '@/common/failure-text';
import { isRecord } from '@/common/records';
import { askTwice } from '@/common/timing';
import type { DeviceApis } from '@/ext-framework/contract/device-api';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { DeviceLink, Ext } from '@/ext-framework/contract/ext';
import { createLogger } from '@/main/bridge/logger';
import type { DeviceConnector } from '../connector/device-connector';
import type { DeviceItem } from '../list/device-item';
import { APP_CLOSE_CODE, type CloseRecord, DisconnectReason, DROP_CLOSE_CODE } from '../wire/disconnect';
import type { ConnectStatus, SessionRegistry } from './session-registry';

const logger = createLogger('[设备连接]');

export interface SessionOwner {
  registry: SessionRegistry;
  isCurrent(ext: Ext): boolean;
  /** Whether the device is to be reconnected when its connection is lost. */
  isFollowed(ext: Ext): boolean;
  /** Connects in the background until the device is back. */
  reconnect(ext: Ext): void;
  cancelReconnect(ext: Ext): void;
  /** The connection to the current device was lost. */
  onCurrentLost(): void;
}

/** The starts that still run. Later callers share them, as a second start would read the whole device once more. */
const starting = new WeakMap<DeviceConnector, Promise<void>>();

/** Waits while an extension is being started on the connection, whether the start succeeds or fails. */
export async function settleStart(connector: DeviceConnector): Promise<void> {
  await starting.get(connector)?.catch(() => undefined);
}

export const isAtWork = ({ isVisited, isInPVProcessing, isInProcessing, isHeadAtJob }: Ext) =>
  !isVisited && (isInPVProcessing ?? (isInProcessing || isHeadAtJob));

/** An extension on the connection to its device, until the device is lost. */
export class ExtSession {
  /** The address at the time of the attempt; the device may tell a new one later. */
  private readonly firstAddress: string;

  constructor(
    private readonly key: string,
    private readonly ext: Ext,
    private readonly connector: DeviceConnector,
    private readonly device: DeviceItem,
    private readonly owner: SessionOwner,
  ) {
    this.firstAddress = device.ip;
  }

  /**
   * The native side moves a laser's head by itself, at this address. An earlier address may belong to another laser by now.
   */
  private get address(): string {
    const { isLocalConnected, ip } = this.connector;
    return isLocalConnected ? ip : this.firstAddress;
  }

  /** Gives the extension its connection and what is known of the device. It does not talk to it yet. */
  attach(usbAddress: string): void {
    const { ext, connector, owner } = this;
    // Set first: the change of `deviceInfo` is announced, and its listeners read the connection.
    ext.connector = connector;
    ext.deviceInfo = this.describeDevice(usbAddress);
    connector.messageHandler = ext.deviceCmdParsing?.bind(ext);
    connector.mqttMessageHandler = ext.deviceMqttMsgParsing?.bind(ext);
    connector.disconnectHandler = (close) => this.onLost(close);
    connector.wsDisconnectHandler = (close) => this.onLocalLost(close);
    connector.connectStatusChangeHandler = (local, cloud) => this.onStatusChange(local, cloud);
    connector.onScheduleReconnect = () => {
      if (this.isServing && owner.isFollowed(ext)) owner.reconnect(ext);
    };
    connector.onCancelReconnect = () => {
      if (this.isServing) owner.cancelReconnect(ext);
    };
  }

  /** Ends the extension's last session, if its connection was lost while the new one was being made. */
  endLast(): void {
    const { ext, connector } = this;
    if (connector.isConnected || !ext.connected) return;
    this.onLost({ code: DROP_CLOSE_CODE, reason: 'lost on the way to another connection' });
  }

  /** Lets the extension talk to its device. Calls while a start runs share its outcome. */
  start({ needsInit = true } = {}): Promise<void> {
    const { connector } = this;
    const running = starting.get(connector) ?? this.run(needsInit).finally(() => starting.delete(connector));
    starting.set(connector, running);
    return running;
  }

  reportStatus(localConnected: boolean, cloudConnected: boolean): void {
    const { ext, connector, owner } = this;
    const status: ConnectStatus = {
      id: connector.deviceId,
      ip: connector.ip,
      connected: localConnected || cloudConnected,
      localConnected,
      cloudConnected,
    };
    logger.log('连接状态变化', ext.instanceId, status);
    if (ext.isVisited) return;
    owner.registry.updateStatus(ext.instanceId, status);
  }

  private async run(needsInit: boolean): Promise<void> {
    const { key, ext, owner } = this;
    const readsCloud = needsInit && this.connector.isMqttConnected;
    if (needsInit) await ext.init(this.createLink(), 'WIFI');
    // The device may be lost at each `await`. A late step must not make it look connected.
    if (!this.isAlive) return;
    await ext.onConnected();
    if (!this.isAlive) return;
    owner.registry.register(key, ext);
    // Channels that came or went during the start were not reported to the extension.
    const { isLocalConnected, isCloudConnected } = this.connector;
    const { localConnected, cloudConnected } = ext.deviceInfo;
    if (isLocalConnected !== localConnected || isCloudConnected !== cloudConnected) {
      this.passStatusOn(isLocalConnected, isCloudConnected);
    }
    // The LAN was connected during the start, which has read only what the cloud tells.
    if (readsCloud && isLocalConnected && localConnected) void this.readAnew();
  }

  private passStatusOn(local: boolean, cloud: boolean): void {
    const { ext } = this;
    const isBackInLan = local && ext.deviceInfo.localConnected === false;
    ext.onConnectStatusChange(local, cloud);
    // The cloud may have told old settings, and jobs are made by them.
    if (isBackInLan && ext.connected) void this.readAnew();
  }

  /** Made for each start: which protocol the device speaks is known only once it is connected. */
  private createLink(): DeviceLink {
    const { ext, connector, address } = this;
    ext.useNewProtocol = connector.isNewProtocol;
    return {
      apis: connector.apiParserNext(ext.getProtocolConfig('WIFI') ?? [], address) as unknown as DeviceApis,
      connectIdentity: address,
      closeConnect: () => connector.disconnect(DisconnectReason.UserInitiated),
    };
  }

  private get isServing(): boolean {
    return this.ext.connector === this.connector;
  }

  private get isAlive(): boolean {
    return this.isServing && this.connector.isConnected && this.ext.device !== undefined;
  }

  private describeDevice(usbAddress: string): DeviceInfo {
    const { device, address, ext, connector } = this;
    // The addresses of the last connection must not stay.
    const info: DeviceInfo = { usbIp: '', ethIp: '', ...connector.deviceInfo };
    // The status from the cloud's list is older than what the extension knows: a press that was lost while it heats would be
    // shown as idle.
    if (ext.deviceInfo.status && !connector.isLocalConnected) delete info.status;
    // The cloud tells one address for each port of the device.
    if (isRecord(info.ip)) {
      const {
        'wlan0-ip': ip,
        'usb0-ip': usbIp = '',
        'eth0-0-ip': ethIp = '',
      } = info.ip as Record<string, string>;
      Object.assign(info, { ip, usbIp, ethIp });
    }
    if (!info.usbIp && address && address === usbAddress) info.usbIp = address;
    const { id, isLocalOnline } = device;
    // The machine may have been renamed since the cloud heard of its name.
    const deviceName = info.name || device.deviceName;
    return { ...info, deviceId: id, id, connectIdentity: address, isLocalOnline, deviceName };
  }

  private onLost(close: CloseRecord): void {
    const { key, ext, owner } = this;
    if (!this.isServing) return;
    logger.log('开始处理设备断连', { instanceId: ext.instanceId, code: close.code });
    this.noteWork();
    endSession(ext, close);
    owner.registry.remove(key, ext);
    if (close.code === APP_CLOSE_CODE) owner.registry.lostAtWork.delete(ext);
    if (close.code === APP_CLOSE_CODE || !owner.isFollowed(ext)) return;
    logger.log('开始自动重连');
    if (owner.isCurrent(ext)) owner.onCurrentLost();
    owner.reconnect(ext);
  }

  private onLocalLost({ code }: CloseRecord): void {
    const { ext, connector, owner } = this;
    if (!this.isServing || code === APP_CLOSE_CODE || !connector.isConnected) return;
    // While the lost channel still seemed alive, the device's reports through the cloud were ignored.
    void this.readAnew();
    if (!owner.isCurrent(ext)) return;
    logger.log('[WS 掉线] 设备整体仍在线，触发自动重连', { instanceId: ext.instanceId });
    owner.reconnect(ext);
  }

  private async readAnew(): Promise<void> {
    const { ext, connector } = this;
    // With another protocol the extension is started anew, which reads everything.
    if (ext.useNewProtocol !== connector.isNewProtocol) return;
    try {
      // Asked twice: what the cloud doesn't tell, such as a laser's camera, would stay unknown as long as the connection
      // lasts.
      await askTwice(() => ext.initDeviceInfo());
    } catch (error) {
      logger.error('the device does not tell its state', failureRecord(error));
    }
  }

  /** Called before the extension is told of the loss, as it then forgets what the device is doing. */
  private noteWork(): void {
    const { ext, owner } = this;
    if (isAtWork(ext)) owner.registry.lostAtWork.add(ext);
  }

  private onStatusChange(local: boolean, cloud: boolean): void {
    const { ext, connector } = this;
    if (!this.isServing) return;
    if (local && ext.deviceInfo.connectIdentity !== this.address) {
      ext.deviceInfo = { connectIdentity: this.address };
    }
    if (!(local || cloud)) this.noteWork();
    this.reportStatus(local, cloud);
    // During its start, an extension would take a newly connected channel for the end of the start.
    if (!starting.has(connector) || !(local || cloud)) this.passStatusOn(local, cloud);
    void this.catchUp();
    void this.followProtocol();
  }

  /** Starts the extension of a device that could not be reached when the user picked it. */
  private async catchUp(): Promise<void> {
    const { ext, connector, owner } = this;
    // `connected` alone is not enough: an extension is also marked as connected by a new channel after a failed start.
    const hasStarted = ext.connected && owner.registry.isRegistered(ext);
    if (!connector.isConnected || hasStarted || !owner.isFollowed(ext) || starting.has(connector)) return;
    await this.startLate();
  }

  /** Old firmware speaks another protocol on the LAN than through the cloud, and an extension knows only one. */
  private async followProtocol(): Promise<void> {
    const { key, ext, connector, owner } = this;
    await settleStart(connector);
    if (!this.isAlive || ext.useNewProtocol === connector.isNewProtocol) return;
    endSession(ext);
    owner.registry.remove(key);
    this.reportStatus(connector.isLocalConnected, connector.isCloudConnected);
    await this.startLate();
  }

  private async startLate(): Promise<void> {
    const { ext, connector, owner } = this;
    const needsInit = !ext.device || ext.useNewProtocol !== connector.isNewProtocol;
    const { instanceId } = ext;
    const { isLocalConnected: localConnected, isCloudConnected: cloudConnected } = connector;
    logger.log('[连接晚到] 补跑 ext onConnected', { instanceId, localConnected, cloudConnected, needsInit });
    try {
      await this.start({ needsInit });
    } catch (error) {
      logger.error('[连接晚到] 补跑失败，等待下一次状态变化重试', failureRecord(error));
      // Without this nobody would try again, as a connection that stays up reports no further change.
      owner.reconnect(ext);
    }
  }
}

/** Tells an extension that its device is gone. */
export function endSession(ext: Ext, close?: CloseRecord): void {
  ext.emit('disconnect', close);
  logger.log('触发扩展断连事件');
  ext.onDisconnect();
}
