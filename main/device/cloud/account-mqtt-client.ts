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
/** The list of machines is on its way for no longer than this. */
const LIST_MS = 10_000;
const WENT_OFFLINE: CloseRecord = { code: DROP_CLOSE_CODE, reason: 'cloud offline' };

/** Their declarations bring the validation library with them, which the first page does without. */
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
  /** The machine works on a job of this phone, which can stop it over the LAN alone once it has left the account. */
  isAtOwnJob(deviceId: string): boolean;
  /** Machines of the account that are connected though its last list lacks them. */
  findStrays(): { id: string; isAtWork: boolean }[];
  /** Disconnects a machine that left the account and drops its connectors, its sessions and its row. */
  forgetDevice(deviceId: string): void;
  /** Leaves the current device when it is this one. */
  leaveDevice(deviceId: string): void;
}

/** The signed-in user's line to the cloud: who of the machines is online there, and what they say. */
export class AccountMqttClient extends BrokerConnection {
  private readonly deviceOnlineMap = new Map<string, boolean>();
  /** Who was online when the broker was lost, until the next list. */
  private readonly lostWithBroker = new Set<string>();
  /** What the cloud has told by itself, and when. */
  private readonly notices = new Map<string, { isOnline: boolean; time: number }>();
  /** Machines that speak though they pass for lost. */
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
  /** A router without power takes all its machines along. */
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
    // Until a dead line is found out by its silence, what machines told last would pass for live.
    globalThis.addEventListener?.('offline', this.revalidate);
    await this.attemptConnect();
  }

  /** Without the broker nothing of a machine arrives, whatever the cloud says of it. */
  getDeviceOnline(deviceId: string): boolean {
    if (!this.mqttConnected || this.parityCloudBlockedDeviceIds.has(deviceId)) return false;
    return this.deviceOnlineMap.get(deviceId) === true;
  }

  /** The machine was online until then, or is by a list since: the cloud may still pass requests on to it. */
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
    // Listeners look at the table, so they are told when it is whole.
    for (const { id } of devices) this.emit('deviceOnlineChanged', id, this.getDeviceOnline(id), true);
    this.updateAllConnectorOnline();
    for (const { id } of this.options.devices.findStrays()) void this.letStrayGo(id);
  }

  /** A list comes on another road than the notices, and may be older than the last ones. */
  private findLateNotice(deviceId: string): boolean | undefined {
    const { isOnline, time = Number.NEGATIVE_INFINITY } = this.notices.get(deviceId) ?? {};
    return Math.abs(Date.now() - time) < LIST_MS ? isOnline : undefined;
  }

  /** Tells whether the cloud gave its list. */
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

  /** True also while it cannot be known. */
  isDeviceBound(deviceId: string): boolean {
    if (this.cloudChannelBlocked || !this.mqttConnected || this.isFirmwareBlocked(deviceId)) return true;
    return this.deviceOnlineMap.has(deviceId);
  }

  markCloudBlockedByParity(deviceId: string): void {
    this.parityCloudBlockedDeviceIds.add(deviceId);
    const close = { code: APP_CLOSE_CODE, reason: 'parity app upgrade required' };
    this.updateConnectorOnline(deviceId, false, close);
  }

  /** The block has hidden whether the machine is online, so the cloud is asked anew. */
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

  /** The user has gone. Until the line follows him, it carries his last orders to these machines alone. */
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
    // Behind a new connection to the broker the list may only be on its way, and with it whose firmware is too old.
    const isLost = () =>
      userChanges === this.userChanges &&
      !this.isBlocked(deviceId) &&
      this.deviceOnlineMap.get(deviceId) !== true;
    // A late reply may be that to the question below, which would be asked again and again.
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

  /** The result tells whether nothing newer is known. */
  private noteOnline(deviceId: string, isOnline: boolean): () => boolean {
    const notice = { isOnline, time: Date.now() };
    this.notices.set(deviceId, notice);
    return () => this.notices.get(deviceId) === notice;
  }

  /**
   * The cloud notices late that a line is dead: by then the machine may be back on a new one. Its list may be as wrong, so
   * the machine itself is asked, and its word counts for as long as it answers.
   */
  private async findAgain(deviceId: string, isLast: () => boolean): Promise<void> {
    if (!isLast()) return;
    const askLater = (ms: number, isLastStill = isLast) =>
      startLimit(ms, () => void this.findAgain(deviceId, isLastStill));
    // Behind the next connection to the broker the list may still be wrong.
    if (!this.mqttConnected) return void askLater(LIST_MS);
    const devices = await this.askDevices();
    const device = devices?.find(({ id }) => id === deviceId);
    const hasLeft = devices && !device;
    const isBack = device?.isOnline || (!hasLeft && (await this.signsOfLife.isAnswering(deviceId)));
    if (!isLast() || !this.mqttConnected) return this.findAgain(deviceId, isLast);
    const isOnline = this.deviceOnlineMap.get(deviceId);
    // A single answer may be lost.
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

  /** A machine has left the account. One that is at a job of this phone is only let go behind that. */
  handleDeviceUnbind(deviceId: string, wasAtJob = false): void {
    if (!deviceId) {
      this.logger.warn('[MQTT] 解绑事件缺少 deviceId，忽略');
      return;
    }
    const isAtJob = this.options.devices.isAtOwnJob(deviceId);
    // A machine that is just back from a gap has not told yet whose job it is at.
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
   * Who sleeps while a machine leaves the account, as when somebody else binds it, never hears of it, and would go on
   * using it over the LAN. A single list may be wrong, and nobody may lose a machine at work.
   */
  private readonly letStrayGo = singleFlightByKey(async (deviceId): Promise<void> => {
    const { userChanges } = this;
    const find = () =>
      userChanges === this.userChanges
        ? this.options.devices.findStrays().find(({ id }) => id === deviceId)
        : undefined;
    const isIdle = () => find()?.isAtWork === false;
    while (find()) {
      // One that is just back from a gap has not told yet what it is at.
      const wasIdle = isIdle();
      await pause(LIST_MS);
      if (wasIdle && isIdle() && (await this.queryDeviceOnline()) && isIdle())
        return this.handleDeviceUnbind(deviceId);
    }
  });

  /** Without its connection the user could not stop the job any more. */
  private unbindLater(deviceId: string, isAtJob: boolean): void {
    const { userChanges } = this;
    this.leaving.add(deviceId);
    // The cloud passes nothing on any more: if it counted as a road, nobody would look for the machine behind a gap.
    if (this.deviceOnlineMap.get(deviceId)) this.updateConnectorOnline(deviceId, false);
    startLimit(ANSWER_MS, () => {
      if (this.leaving.delete(deviceId) && userChanges === this.userChanges)
        this.handleDeviceUnbind(deviceId, isAtJob);
    });
  }
}
