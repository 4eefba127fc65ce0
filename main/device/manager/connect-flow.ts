import { failureRecord } from '@/common/failure-text';
import { isOtherMachine } from '@/common/ids';
import { withTimeout } from '@/common/timing';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { Ext } from '@/ext-framework/contract/ext';
import { createLogger } from '@/main/bridge/logger';
import type { ConnectIntent } from '../connector/connect-intent';
import type { DeviceConnector } from '../connector/device-connector';
import type { DeviceItem } from '../list/device-item';
import { DisconnectReason } from '../wire/disconnect';
import { CONNECT_BUDGET_MS, withBudget } from './budget';
import { ClaimArbiter, type ClaimTicket } from './claim-arbiter';
import type { ConnectionManager } from './connection-manager';
import { ExtSession, endSession, type SessionOwner, settleStart } from './ext-session';
import { registrationKey } from './session-registry';

/** A machine on the USB port answers at once; to be sure that there is none takes seconds. */
const USB_WAIT = 1000;

const logger = createLogger('[设备连接]');

/** What the flow uses of the device list. */
export interface KnownDevices {
  /** Every known device, shown in the list or not. */
  readonly allDevices: readonly DeviceItem[];
  readonly aoaIp: string;
  readonly usbIp: string;
  readonly usbDeviceInfo: DeviceInfo | undefined;
  checkUSBDevice(): Promise<boolean>;
  /** The machines of the account are only known after this. */
  listBoundDevices(): Promise<void>;
}

/** The extensions of this run: one for each model and serial number. */
export interface LoadedExtensions {
  ext(instanceId: string): Ext | undefined;
  loadExt(instanceId: string): Promise<Ext>;
  isSameInstance(a: string, b: string): boolean;
}

export interface ConnectFlowOptions extends SessionOwner {
  connections: ConnectionManager;
  extensions: LoadedExtensions;
  devices: KnownDevices;
  currentInstanceId(): string;
  switchTo(instanceId: string): void;
  /** Whether the cloud channel is off for the whole app. */
  isCloudChannelBlocked(): boolean;
}

/** Where an extension's device was connected last. */
export const addressOf = ({ deviceInfo }: Ext) => ({
  id: deviceInfo.id ?? '',
  ip: deviceInfo.connectIdentity ?? '',
});

const isInUse = (ext?: Ext) => ext?.connected === true && !ext.isVisited;

function assertWanted({ connectIntent }: DeviceConnector): void {
  if (connectIntent === 'notWant') throw new Error('连接已被取消或被设备拒绝');
}

interface Attempt {
  sn: string;
  promise: Promise<Ext>;
  ticket: ClaimTicket;
}

/** Connects devices and brings their extensions to life. */
export class ConnectFlow {
  private readonly connecting = new Map<string, Attempt>();
  readonly claims: ClaimArbiter;

  constructor(private readonly options: ConnectFlowOptions) {
    this.claims = new ClaimArbiter(options.currentInstanceId);
  }

  /** Connects a device; taps that come while it is being connected share the attempt. */
  connectExt(device: DeviceItem, expectedInstanceId?: string, userInitiated = true): Promise<Ext> {
    const key = registrationKey(device);
    const running = this.connecting.get(key);
    const isCancelled = this.options.connections.getDeviceConnection(device)?.connectIntent === 'notWant';
    // A background attempt may be refused where a tap is admitted, so a tap doesn't share it.
    const isForTap = running?.ticket.reason === 'tap' && !running.ticket.isUsed && !isCancelled;
    if (running && (!userInitiated || isForTap)) {
      logger.log('复用进行中的连接', key);
      if (userInitiated) this.claims.renew(running.ticket);
      return running.promise;
    }
    const ticket = this.claims.issue(userInitiated ? 'tap' : 'background');
    const attempt: Attempt = {
      sn: device.sn,
      ticket,
      promise: withBudget(
        () => this.connect(device, ticket, { expected: expectedInstanceId }),
        CONNECT_BUDGET_MS,
        `[连接] 超过 ${CONNECT_BUDGET_MS}ms 兜底预算，释放并发去重键`,
      ).finally(() => {
        if (this.connecting.get(key) === attempt) this.connecting.delete(key);
      }),
    };
    this.connecting.set(key, attempt);
    return attempt.promise;
  }

  /** The user has signed out. What is still being connected was for him: the next user's tap must not share it. */
  leaveAccount(): void {
    this.connecting.clear();
  }

  /** Connects the device of a loaded extension again, without asking or telling the user anything. */
  async reconnectDevice(instanceId: string, reason: 'background' | 'return' = 'background'): Promise<void> {
    const { extensions, connections } = this.options;
    const ext = extensions.ext(instanceId);
    if (!ext) throw new Error(`[重连] 设备 ${instanceId} 扩展不存在`);
    const last = (ext.connector as DeviceConnector | undefined)?.config.deviceItem;
    // The cloud's list may lack a machine that is to be connected again. On the USB cable another one may answer by now.
    const device = this.findDeviceOf(ext) ?? (reason === 'return' && last?.isBind ? last : undefined);
    if (!device) throw new Error(`[重连] ${instanceId} 不存在设备列表`);
    const target = await this.preferUsb(device, ext.deviceInfo.snCode);
    // At another address nobody may have asked for the device yet. Or it has left the account meanwhile.
    const intent = connections.isWanted(addressOf(ext)) ? 'want' : 'notWant';
    await this.connect(target, this.claims.issue(reason), { expected: instanceId, intent });
  }

  /** Connects a device unseen by the user, runs `stay`, and disconnects it again. */
  async visit(device: DeviceItem, stay: (ext: Ext) => Promise<void>): Promise<void> {
    const { connections, extensions } = this.options;
    if (this.isConnecting(device)) return;
    const key = registrationKey(device);
    // If the user has left the device, its present connector is not meant to connect any more.
    connections.removeDeviceConnection(device);
    const options = { userInitiated: false, intent: 'want' } as const;
    const connector = await connections.getOrCreateDeviceConnection(device, options);
    try {
      if (!connector.isConnected || this.isConnecting(device)) return;
      // The user may have connected the device by its cable meanwhile, which is another connection.
      if (isInUse(extensions.ext(connector.instanceId))) return;
      await stay(await this.wire(device, connector, this.claims.issue('visit')));
    } finally {
      if (!this.isConnecting(device)) this.endVisit(key, connector);
    }
  }

  /** Whether the device is being connected, by whatever address. */
  private isConnecting({ sn }: DeviceItem): boolean {
    return [...this.connecting.values()].some((attempt) => attempt.sn === sn);
  }

  private endVisit(key: string, connector: DeviceConnector): void {
    const { connections, extensions, registry } = this.options;
    const ext = extensions.ext(connector.instanceId);
    // The user has connected the device meanwhile.
    if (ext?.connector === connector && !ext.isVisited) return;
    if (ext?.isVisited) {
      registry.remove(key, ext);
      if (ext.device) endSession(ext);
      Object.assign(ext, { connector: undefined, isVisited: false });
    }
    // The cloud still sends reports of the device.
    connector.mqttMessageHandler = undefined;
    connections.release(connector);
  }

  /** The row of an extension's device in the list. A device that is also on the USB port has a second row for that. */
  findDeviceOf({ deviceInfo }: Ext): DeviceItem | undefined {
    const { snCode: sn, id, connectIdentity: ip } = deviceInfo;
    // The next machine on the USB cable has the same id and address. It must not be taken for this one.
    const known = this.options.devices.allDevices.filter((device) => !isOtherMachine(sn, device.sn));
    const bound = known.filter(({ isBind }) => isBind);
    return findDevice(bound, { sn, id, ip }) ?? findDevice(known, { sn, id, ip });
  }

  /** Makes an extension the current one without connecting a device. */
  async loadExt(id: string): Promise<Ext> {
    const { extensions, currentInstanceId, switchTo } = this.options;
    const current = extensions.ext(currentInstanceId());
    if (current && extensions.isSameInstance(current.id, id)) return current;
    const ext = await extensions.loadExt(id);
    const present = extensions.ext(currentInstanceId());
    // A machine that the user has tapped meanwhile stays the current one, as he may have to stop it.
    if (present === current || !present?.connector) switchTo(ext.instanceId);
    return ext;
  }

  private async connect(
    device: DeviceItem,
    ticket: ClaimTicket,
    { expected, intent }: { expected?: string; intent?: ConnectIntent },
  ): Promise<Ext> {
    const { connections, registry } = this.options;
    const userInitiated = ticket.reason === 'tap';
    const present = registry.find(registrationKey(device));
    const wasInUse = isInUse(present);
    logger.log('开始连接', { instanceId: expected, id: device.id, ip: device.ip });
    let connector: DeviceConnector | undefined;
    try {
      const isWanted = userInitiated || intent === 'want' || connections.isWanted(device);
      connector = await connections.getOrCreateDeviceConnection(device, { userInitiated, intent });
      if (isWanted) assertWanted(connector);
      return await this.wire(device, connector, ticket, expected);
    } catch (error) {
      logger.error('设备连接失败', failureRecord(error));
      if (!connector) throw error;
      // The connected machine may be at work. Somebody who has looked for another one must not end its connection.
      if (wasInUse && present?.connector === connector && this.isAnother(expected, connector)) throw error;
      connector.disconnect(DisconnectReason.TransportError);
      if (userInitiated) this.giveUp(connector);
      throw error;
    }
  }

  private async wire(
    device: DeviceItem,
    connector: DeviceConnector,
    ticket: ClaimTicket,
    expected?: string,
  ): Promise<Ext> {
    const { connections, extensions, devices } = this.options;
    const key = registrationKey(device);
    const { instanceId } = connector;
    logger.log('连接器创建完成', { connectKey: key, instanceId });
    if (this.isAnother(expected, connector)) {
      logger.error('实例ID不匹配', { 连接器: instanceId, 期望: expected });
      throw new Error('设备重连失败：实例ID不匹配');
    }
    const isWanted = connector.connectIntent === 'want';
    // A connection that comes up starts the current device's extension by itself.
    await settleStart(connector);
    // The user may have left the device or the app during each of the waits.
    if (isWanted) assertWanted(connector);
    const served = this.findServedExt(key, connector);
    if (served) {
      logger.log('更新设备局域网在线状态信息', device.deviceName, device.isLocalOnline);
      served.deviceInfo = { isLocalOnline: device.isLocalOnline };
      this.claim(served, ticket);
      return served;
    }

    const ext = await extensions.loadExt(instanceId);
    if (isWanted) assertWanted(connector);
    ext.isVisited = ticket.reason === 'visit';
    logger.log('扩展加载完成', ext.instanceId);
    const previous = ext.connector as DeviceConnector | undefined;
    const session = new ExtSession(key, ext, connector, device, this.options);
    session.attach(devices.aoaIp);
    connector.onLocalMissed = () => {
      this.followCable(ext, connector).catch((error) => logger.error('cable', failureRecord(error)));
    };
    if (previous && previous !== connector) connections.release(previous);
    session.endLast();
    if (connector.isConnected) await session.start();
    // The device may have been connected at a new address meanwhile.
    const present = (ext.connector ?? connector) as DeviceConnector;
    if (isWanted) assertWanted(present);
    this.claim(ext, ticket);
    if (present !== connector) return ext;
    session.reportStatus(connector.isLocalConnected, connector.isCloudConnected);
    logger.log('连接完成', { connectKey: key, instanceId: ext.instanceId });
    // The connection may have been lost and restored while the extension started.
    if (ticket.reason === 'visit' || (connector.isFullyConnected && ext.connected)) return ext;
    const { isLocalConnected, isCloudConnected } = connector;
    const cloudChannelBlocked = this.options.isCloudChannelBlocked();
    const state = { instanceId: ext.instanceId, isLocalConnected, isCloudConnected, cloudChannelBlocked };
    logger.log('[连接完成] connector 未完全连接，触发自动重连', state);
    this.options.reconnect(ext);
    if (ticket.reason !== 'tap' || connector.isConnected) return ext;
    await connector.waitForCloud();
    await settleStart(connector);
    return ext;
  }

  private isAnother(expected: string | undefined, { instanceId }: DeviceConnector): boolean {
    return Boolean(expected) && !this.options.extensions.isSameInstance(expected!, instanceId);
  }

  /** The extension that already drives the device. Anything else that is registered for it is out of date. */
  private findServedExt(key: string, connector: DeviceConnector): Ext | undefined {
    const { extensions, registry } = this.options;
    const known = registry.find(key);
    // The connection may have followed the device to this address by itself.
    const ext = known?.connector === connector ? known : registry.connectedExts.get(key);
    if (!ext) return undefined;
    const { instanceId } = connector;
    if (!extensions.isSameInstance(ext.instanceId, instanceId)) {
      logger.warn('检测到设备已更换，清除旧扩展缓存', { 旧: ext.instanceId, 新: instanceId });
      endSession(ext);
    } else if (ext.isVisited) {
      // During a visit the user was neither asked nor told anything, so the extension starts anew.
      endSession(ext);
    } else if (ext.connected && ext.connector === connector) {
      return ext;
    } else {
      logger.warn('复用会话连接态失真，改走完整连接流程', { connectKey: key, instanceId });
    }
    registry.remove(key, ext);
    return undefined;
  }

  private claim(ext: Ext, ticket: ClaimTicket): void {
    const { currentInstanceId, switchTo } = this.options;
    ticket.isUsed = true;
    if (this.claims.canClaim(ticket)) {
      this.claims.noteClaim(ticket);
      switchTo(ext.instanceId);
    } else if (ticket.reason === 'tap') {
      const claim = { instanceId: ext.instanceId, current: currentInstanceId() };
      logger.log('[认领作废] 连接期间用户已切到别台设备，不抢占 current', claim);
    }
  }

  /**
   * After a failed attempt only the current device is tried again. The connection to another one is dropped, as nobody uses
   * it.
   */
  private giveUp(connector: DeviceConnector): void {
    const { connections, extensions, currentInstanceId, reconnect } = this.options;
    const current = extensions.ext(currentInstanceId());
    if (current?.connector === connector) reconnect(current);
    else connections.release(connector);
  }

  /**
   * Only the cloud reaches the device, and carries no jobs. The user may have plugged in its cable since, or pulled it out
   * before the device was connected over it.
   */
  private async followCable(ext: Ext, { config }: DeviceConnector): Promise<void> {
    const device = this.options.isFollowed(ext) && this.findDeviceOf(ext);
    if (!device) return;
    const isPluggedIn = (await this.preferUsb(device, ext.deviceInfo.snCode)) !== device;
    const { ip, usbIp } = config.deviceItem;
    const isOnCable = ip !== '' && ip === usbIp;
    if (isPluggedIn !== isOnCable) await this.reconnectDevice(ext.instanceId, 'return');
  }

  private async preferUsb(device: DeviceItem, snCode?: string): Promise<DeviceItem> {
    const { devices } = this.options;
    const isOnUsb = await withTimeout(devices.checkUSBDevice(), USB_WAIT).catch(() => false);
    if (!isOnUsb) return device;
    const { usbIp, usbDeviceInfo } = devices;
    logger.log('[重连] 发现USB设备', { usbIp, usbSnCode: usbDeviceInfo?.snCode });
    return snCode && usbDeviceInfo?.snCode === snCode ? { ...device, ip: usbIp, usbIp } : device;
  }
}

/** Looks by serial number, then by cloud id, then by address, which the router may have given to another device. */
export function findDevice(
  devices: readonly DeviceItem[],
  wanted: { sn?: string; id?: string; ip?: string },
): DeviceItem | undefined {
  for (const field of ['sn', 'id', 'ip'] as const) {
    const device = wanted[field] && devices.find((item) => item[field] === wanted[field]);
    if (device) return device;
  }
  return undefined;
}
