import { isRecord } from '@/common/records';
import { pause, singleFlight, singleFlightByKey, startLimit } from '@/common/timing';
import { LifecycleListeners } from '@/main/shell/app/lifecycle-listeners';
import type { ProtocolConnector } from '../channel/protocol-connector';
import { isCloudFirmwareTooOld } from '../list/cloud-firmware';
import type { DeviceItem } from '../list/device-item';
import { modelOf } from '../models';
import type { RequestRecord } from '../wire/connector-context';
import { APP_CLOSE_CODE, type CloseRecord, DROP_CLOSE_CODE } from '../wire/disconnect';
import { logCopy } from '../wire/log-copy';
import type { ChannelMessage } from '../wire/message-codec';
import { type BoundDevice, readNotice, readPayload } from './account-messages';
import { BrokerConnection, type BrokerConnectionOptions } from './broker-connection';
import { buildDeviceRequest, type DeviceRequestEnvelope } from './device-request-envelope';
import type { HostType } from './host-type';
import { ANSWER_MS, SignsOfLife } from './signs-of-life';

const LIFECYCLE_LISTENER_KEY = '@orvel/device/mqttClient';
/** A list of machines takes no longer than this to arrive. */
const LIST_MS = 10_000;
const WENT_OFFLINE: CloseRecord = { code: DROP_CLOSE_CODE, reason: 'cloud offline' };

/** Loaded late, as they need the validation library, which the first page does without. */
const loadNotices = () => import('./device-notices');

/** Brings a request to its machine and gives the cloud's reply. */
export type CloudCall = (envelope: DeviceRequestEnvelope, timeoutMs?: number) => Promise<unknown>;

export interface AccountMqttOptions extends BrokerConnectionOptions {
  getHostType(): Promise<HostType | undefined>;
  requestDevice: CloudCall;
  /** Asks for everything that the machine has told the cloud, without asking the machine. */
  requestAllDeviceInfo: CloudCall;
  devices: DeviceLayer;
}

/** What the account's client uses of the device layer, which in turn uses the client. */
export interface DeviceLayer {
  getMqttConnection(deviceId: string): ProtocolConnector | undefined;
  getAllMqttConnections(): ProtocolConnector[];
  /** The machines of the account, or nothing when the cloud does not tell. */
  getUserBindDevices(): Promise<readonly DeviceItem[] | undefined>;
  /** The machine works on a job of this phone. Once it has left the account, it can be stopped over the LAN alone. */
  isAtOwnJob(deviceId: string): boolean;
  /** Machines of the account that are connected though its last list lacks them. */
  findStrays(): { id: string; isAtWork: boolean }[];
  /** Disconnects a machine that left the account and drops its connectors, its sessions and its row. */
  forgetDevice(deviceId: string): void;
  /** Leaves the current device when it is this one. */
  leaveDevice(deviceId: string): void;
}

/** The signed-in user's line to the cloud: which machines are online there, and what they report. */
export class AccountMqttClient extends BrokerConnection {
  private readonly deviceOnlineMap = new Map<string, boolean>();
  /** Machines that were online when the broker was lost, until the next list arrives. */
  private readonly lostWithBroker = new Set<string>();
  /** What the cloud has last told by itself of each machine, and when. */
  private readonly notices = new Map<string, { isOnline: boolean; time: number }>();
  /** Machines that send reports though they count as offline. */
  private readonly doubted = new Set<string>();
  private readonly firmwareBlockedDeviceIds = new Set<string>();
  private readonly signsOfLife = new SignsOfLife((deviceId, question) =>
    this.sendRequest(deviceId, question),
  );
  /** Machines that have left the account and are still at a job of this phone. */
  private readonly leaving = new Set<string>();
  /** Machines that refused this app on the LAN. */
  private readonly parityCloudBlockedDeviceIds = new Set<string>();
  /** The design app reaches machines over the LAN alone. */
  private cloudChannelBlocked = false;
  /** Shared, because a router without power takes all its machines offline at once. */
  private readonly askDevices = singleFlight(() => this.options.devices.getUserBindDevices());

  constructor(private readonly options: AccountMqttOptions) {
    super(options);
  }

  async startConnect(): Promise<void> {
    if ((await this.options.getHostType()) === 'vyx') {
      this.cloudChannelBlocked = true;
      this.logger.log('[MQTT] 宿主为 vyx（T7k app），屏蔽设备云数据通道，保留账号级事件通道');
      this.deviceOnlineMap.clear();
      this.updateAllConnectorOnline();
    }
    this.logger.log('[MQTT] 启动连接');
    LifecycleListeners.add(LIFECYCLE_LISTENER_KEY, () => void this.revalidate());
    // Otherwise a dead line is only noticed by its silence, and until then old reports would pass for live.
    globalThis.addEventListener?.('offline', this.revalidate);
    await this.attemptConnect();
  }

  /** Without the broker no report of a machine arrives, even if the cloud calls it online. */
  getDeviceOnline(deviceId: string): boolean {
    if (!this.mqttConnected || this.parityCloudBlockedDeviceIds.has(deviceId)) return false;
    return this.deviceOnlineMap.get(deviceId) === true;
  }

  /**
   * The broker is lost, but the machine was online before, or is in a newer list: the cloud may still pass requests on to
   * it.
   */
  isBrokerLost(deviceId: string): boolean {
    if (this.mqttConnected || this.parityCloudBlockedDeviceIds.has(deviceId)) return false;
    return this.lostWithBroker.has(deviceId) || this.deviceOnlineMap.get(deviceId) === true;
  }

  updateConnectorOnline(deviceId: string, isOnline: boolean, close = WENT_OFFLINE): void {
    this.deviceOnlineMap.set(deviceId, isOnline);
    this.emit('deviceOnlineChanged', deviceId, this.getDeviceOnline(deviceId));
    this.updateConnector(this.options.devices.getMqttConnection(deviceId), close);
  }

  updateAllConnectorOnline(): void {
    for (const connector of this.options.devices.getAllMqttConnections()) this.updateConnector(connector);
  }

  updateBindDeviceList(devices: readonly DeviceItem[]): void {
    if (this.cloudChannelBlocked) return;
    this.deviceOnlineMap.clear();
    this.lostWithBroker.clear();
    this.firmwareBlockedDeviceIds.clear();
    for (const { id, deviceCode, firmwareVersion, isOnline } of devices) {
      if (modelOf(deviceCode)?.link?.isCloudOnly) this.signsOfLife.cloudOnlyIds.add(id);
      if (isCloudFirmwareTooOld(deviceCode, firmwareVersion)) {
        this.firmwareBlockedDeviceIds.add(id);
        const device = { deviceId: id, deviceCode, firmwareVersion };
        this.logger.log('[MQTT] 固件过旧，不支持云连接，按云离线处理', device);
      } else {
        this.deviceOnlineMap.set(id, this.findLateNotice(id) ?? Boolean(isOnline));
      }
    }
    // Only now, as the listeners read the whole table.
    for (const { id } of devices) this.emit('deviceOnlineChanged', id, this.getDeviceOnline(id), true);
    this.updateAllConnectorOnline();
    for (const { id } of this.options.devices.findStrays()) void this.letStrayGo(id);
  }

  /** A list comes by another way than the notices and may be older, so a notice of the last seconds counts more. */
  private findLateNotice(deviceId: string): boolean | undefined {
    const { isOnline, time = Number.NEGATIVE_INFINITY } = this.notices.get(deviceId) ?? {};
    return Math.abs(Date.now() - time) < LIST_MS ? isOnline : undefined;
  }

  /** Answers whether the cloud has given its list. */
  async queryDeviceOnline(): Promise<boolean> {
    const { userChanges } = this;
    const devices = await this.options.devices.getUserBindDevices();
    // A late list of the last user would hide the machines of the next.
    if (!devices || userChanges !== this.userChanges) return false;
    this.updateBindDeviceList(devices);
    return true;
  }

  isFirmwareBlocked(deviceId: string): boolean {
    return this.firmwareBlockedDeviceIds.has(deviceId);
  }

  isCloudChannelBlocked(): boolean {
    return this.cloudChannelBlocked;
  }

  /** Also true while nobody can tell. */
  isDeviceBound(deviceId: string): boolean {
    if (this.cloudChannelBlocked || !this.mqttConnected || this.isFirmwareBlocked(deviceId)) return true;
    return this.deviceOnlineMap.has(deviceId);
  }

  markCloudBlockedByParity(deviceId: string): void {
    this.parityCloudBlockedDeviceIds.add(deviceId);
    const close = { code: APP_CLOSE_CODE, reason: 'parity app upgrade required' };
    this.updateConnectorOnline(deviceId, false, close);
  }

  /** While it was blocked, nobody could see whether the machine is online. So the cloud is asked again. */
  async clearCloudBlockedByParity(deviceId: string): Promise<void> {
    if (this.parityCloudBlockedDeviceIds.delete(deviceId)) await this.queryDeviceOnline();
  }

  async sendRequest(
    deviceId: string,
    request: RequestRecord,
    { isMQTTForGetAllDeviceInfo = false } = {},
  ): Promise<unknown> {
    const envelope = buildDeviceRequest(deviceId, request);
    this.logger.log('==> requestData', logCopy(envelope));
    const { requestDevice, requestAllDeviceInfo } = this.options;
    return (isMQTTForGetAllDeviceInfo ? requestAllDeviceInfo : requestDevice)(envelope, request.timeout);
  }

  /** The user has signed out. Until the line belongs to the next user, it only carries last orders to these machines. */
  keepOnly(deviceIds: readonly string[]): void {
    for (const id of [...this.deviceOnlineMap.keys()])
      if (!deviceIds.includes(id)) this.updateConnectorOnline(id, false);
  }

  override async changeUser(): Promise<void> {
    this.parityCloudBlockedDeviceIds.clear();
    this.firmwareBlockedDeviceIds.clear();
    this.notices.clear();
    const connecting = super.changeUser();
    this.deviceOnlineMap.clear();
    this.lostWithBroker.clear();
    await connecting;
  }

  protected async onConnected(topicRoot: string): Promise<void> {
    await this.subscribe(`${topicRoot}/+`);
    if (!(await this.queryDeviceOnline())) throw new Error('the bound devices are not known');
  }

  protected onDisconnected(): void {
    for (const [id, isOnline] of this.deviceOnlineMap) {
      if (isOnline) this.lostWithBroker.add(id);
      this.deviceOnlineMap.set(id, false);
    }
    this.updateAllConnectorOnline();
  }

  protected onMessage(topic: string, payload: Uint8Array): void {
    const message = readPayload(payload);
    this.logger.log('[MQTT] 收到消息', topic, logCopy(message));
    if (!isRecord(message)) return;
    const deviceId = topic.slice(topic.lastIndexOf('/') + 1);
    const notice = readNotice(message, deviceId);
    if (!notice) this.takeMachineMessage(deviceId, message);
    else if (notice.type === 'online') this.handleOnlineNotice(deviceId, notice.isOnline);
    else if (notice.type === 'unbound') this.handleDeviceUnbind(notice.deviceId);
    else void this.handleDeviceBind(notice.device);
  }

  private takeMachineMessage(deviceId: string, message: ChannelMessage): void {
    this.options.devices.getMqttConnection(deviceId)?.handleMessage(message);
    this.signsOfLife.take(deviceId, message);
    const { userChanges } = this;
    // After a new connection to the broker, the list may still be on its way. It also tells whose firmware is too old.
    const isLost = () =>
      userChanges === this.userChanges &&
      !this.isBlocked(deviceId) &&
      this.deviceOnlineMap.get(deviceId) !== true;
    // Only reports count: a late reply may belong to the question below, which would then be asked again and again.
    if (message.type !== 'request' || this.doubted.has(deviceId) || !isLost()) return;
    this.doubted.add(deviceId);
    startLimit(LIST_MS, () => {
      this.doubted.delete(deviceId);
      void this.findAgain(deviceId, isLost);
    });
  }

  private isBlocked(deviceId: string): boolean {
    return this.cloudChannelBlocked || this.isFirmwareBlocked(deviceId);
  }

  private updateConnector(connector: ProtocolConnector | undefined, close = WENT_OFFLINE): void {
    connector?.notifyConnectionChanged(this.getDeviceOnline(connector.onlineDeviceId), close);
  }

  private handleOnlineNotice(deviceId: string, isOnline: boolean | undefined): void {
    if (this.isBlocked(deviceId) || isOnline === undefined) return;
    const isLast = this.noteOnline(deviceId, isOnline);
    this.updateConnectorOnline(deviceId, isOnline);
    if (!isOnline) startLimit(LIST_MS, () => void this.findAgain(deviceId, isLast));
  }

  /** Returns a function that tells whether nothing newer is known. */
  private noteOnline(deviceId: string, isOnline: boolean): () => boolean {
    const notice = { isOnline, time: Date.now() };
    this.notices.set(deviceId, notice);
    return () => this.notices.get(deviceId) === notice;
  }

  /**
   * The cloud notices late that a machine's line is dead: by then the machine may be back on a new one. The cloud's list may
   * be just as wrong. So the machine itself is asked, and counts as online for as long as it answers.
   */
  private async findAgain(deviceId: string, isLast: () => boolean): Promise<void> {
    if (!isLast()) return;
    const askLater = (ms: number, isLastStill = isLast) =>
      startLimit(ms, () => void this.findAgain(deviceId, isLastStill));
    // After the next connection to the broker the list may still be wrong, so it is looked at later.
    if (!this.mqttConnected) return void askLater(LIST_MS);
    const devices = await this.askDevices();
    const device = devices?.find(({ id }) => id === deviceId);
    const hasLeft = devices && !device;
    const isBack = device?.isOnline || (!hasLeft && (await this.signsOfLife.isAnswering(deviceId)));
    if (!isLast() || !this.mqttConnected) return this.findAgain(deviceId, isLast);
    const isOnline = this.deviceOnlineMap.get(deviceId);
    // A single answer may have got lost, so the machine is asked once more later.
    if (!isBack) return isOnline ? this.handleOnlineNotice(deviceId, false) : undefined;
    if (!isOnline) this.updateConnectorOnline(deviceId, true);
    if (device?.isOnline) return;
    askLater(ANSWER_MS, this.noteOnline(deviceId, true));
  }

  private async handleDeviceBind(device: BoundDevice): Promise<void> {
    const { deviceId } = device;
    this.leaving.delete(deviceId);
    this.logger.log('[MQTT] 收到设备绑定事件，通知原生解除最近解绑抑制', deviceId);
    const { publishDeviceBound, publishUnbindSuppressionLifted } = await loadNotices();
    void publishDeviceBound(device);
    void publishUnbindSuppressionLifted({ deviceId });
  }

  /** A machine has left the account. If it works on a job of this phone, it is let go only after that. */
  handleDeviceUnbind(deviceId: string, wasAtJob = false): void {
    if (!deviceId) {
      this.logger.warn('[MQTT] 解绑事件缺少 deviceId，忽略');
      return;
    }
    const isAtJob = this.options.devices.isAtOwnJob(deviceId);
    // A machine that was just connected again has not told yet whose job it works on.
    if (isAtJob || wasAtJob) {
      this.unbindLater(deviceId, isAtJob);
      return;
    }
    this.logger.log('[MQTT] 收到设备解绑事件，主动断开连接', deviceId);
    this.updateConnectorOnline(deviceId, false, { code: APP_CLOSE_CODE, reason: 'device unbound' });
    this.deviceOnlineMap.delete(deviceId);
    this.notices.delete(deviceId);
    this.options.devices.forgetDevice(deviceId);
    void loadNotices().then(({ publishDeviceUnbound }) => publishDeviceUnbound({ deviceId }));
    this.options.devices.leaveDevice(deviceId);
  }

  /**
   * Lets a machine go that has left the account while the phone slept, as when somebody else has bound it: the app would go
   * on using it over the LAN. As a single list may be wrong, it is checked twice, and a machine at work stays.
   */
  private readonly letStrayGo = singleFlightByKey(async (deviceId): Promise<void> => {
    const { userChanges } = this;
    const find = () =>
      userChanges === this.userChanges
        ? this.options.devices.findStrays().find(({ id }) => id === deviceId)
        : undefined;
    const isIdle = () => find()?.isAtWork === false;
    while (find()) {
      // A machine that was just connected again has not told yet whether it is at work.
      const wasIdle = isIdle();
      await pause(LIST_MS);
      if (wasIdle && isIdle() && (await this.queryDeviceOnline()) && isIdle())
        return this.handleDeviceUnbind(deviceId);
    }
  });

  /** Looks again later, as the user could not stop the job without the connection. */
  private unbindLater(deviceId: string, isAtJob: boolean): void {
    const { userChanges } = this;
    this.leaving.add(deviceId);
    // The cloud passes no more requests to this machine. If it still counted as online there, nobody would look for it in
    // the LAN after a gap.
    if (this.deviceOnlineMap.get(deviceId)) this.updateConnectorOnline(deviceId, false);
    startLimit(ANSWER_MS, () => {
      if (this.leaving.delete(deviceId) && userChanges === this.userChanges)
        this.handleDeviceUnbind(deviceId, isAtJob);
    });
  }
}
