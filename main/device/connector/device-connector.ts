import { markRaw } from 'vue';
import { failureRecord } from '@/common/failure-text';
import { startLimit, succeeds, withTimeout } from '@/common/timing';
import { type AuthBlockedCode, isAuthBlockedError } from '../auth/auth-state';
import type { ProtocolConnector } from '../channel/protocol-connector';
import type { AccountMqttClient } from '../cloud/account-mqtt-client';
import type { DeviceItem } from '../list/device-item';
import { modelOf } from '../models';
import { type CloseRecord, DisconnectReason } from '../wire/disconnect';
import type { ChannelMessage } from '../wire/message-codec';
import { admitMachine } from './admit-machine';
import type { ConnectIntent, ConnectIntentEvent } from './connect-intent';
import { ConnectStateHost } from './connect-state-host';
import { DeviceChannels } from './device-channels';
import { LocalRecoveryWatch, type RecoveringConnection } from './local-recovery-watch';
import { MachineAddress } from './machine-address';
import { MissedReports } from './missed-reports';

/** When the LAN has not answered for this long, a connect goes on with the cloud alone. */
const LAN_SILENCE_MS = 5000;
/** A tap waits this long for the account's connection to the cloud, and as long again for the list of machines. */
const CLOUD_PATIENCE_MS = 5000;

/**
 * Another phone waits for the machine's button, or the machine is busy. Such a refusal is not meant for this phone, and is
 * forgotten after a while.
 */
const PASSING_REFUSALS: readonly AuthBlockedCode[] = [409, 503];
const REFUSAL_MS = 20_000;

/** Where a device connector gets its channels; machines at one address share one. */
export interface ChannelSource {
  /** Gives the connected one for the address, or connects one. */
  getOrCreateConnection(address: string, options: { interactiveAuth: boolean }): Promise<ProtocolConnector>;
  getConnectedConnection(address: string): ProtocolConnector | undefined;
  /**
   * Whether something at the address has accepted the connection that is being made. It may be waiting for the machine's
   * button.
   */
  isAnswering(address: string): boolean;
  getOrCreateMqttConnection(device: DeviceItem): ProtocolConnector;
  /** Notes the machine's new address, also in the list: native screens connect a copy of its row. */
  moveDevice(device: DeviceItem, newIp: string): void;
}

export interface DeviceConnectorOptions {
  channels: ChannelSource;
  account: AccountMqttClient;
  /** Whether anything answers at the address. */
  isReachable(address: string): Promise<boolean>;
  /** A developer's wish to stay on the cloud channel. */
  isMqttOnlyDebug(): boolean;
  /** The intent of the connector that this one replaces. */
  intent?: ConnectIntent;
}

/**
 * The one connection to a machine. It goes through the LAN while it can, else through the cloud; callers need not know
 * which.
 */
export class DeviceConnector extends DeviceChannels implements RecoveringConnection {
  /** Hears the machine's reports on the LAN. */
  messageHandler?: (message: ChannelMessage) => void;
  /** Gets the machine's reports through the cloud, except those that the LAN brings as well. */
  mqttMessageHandler?: (message: ChannelMessage) => void;
  connectStatusChangeHandler?: (localConnected: boolean, cloudConnected: boolean) => void;
  /** The LAN channel is lost. */
  wsDisconnectHandler?: (close: CloseRecord) => void;
  /** The last channel is lost. */
  disconnectHandler?: (close: CloseRecord) => void;
  /** Called again and again while only the cloud reaches the machine. */
  onLocalMissed?: () => void;
  onScheduleReconnect?: () => void;
  onCancelReconnect?: () => void;

  readonly stateHost: ConnectStateHost;
  private readonly recoveryWatch = new LocalRecoveryWatch(this);
  private readonly missedReports = new MissedReports();
  /** `disconnectHandler` has already been told that the machine is gone. */
  private hasClosed = false;
  /** How often the user has tapped to connect the machine. */
  private userConnects = 0;
  /** The user waits for the connection, and had none before. */
  private isAwaited = false;
  /** The machine has refused the app on the LAN. Unless the refusal passes, only the user's next tap may ask it again. */
  isRefused = false;
  /** Stops the timer that forgets a passing refusal, so that it doesn't remove a later one that lasts. */
  private keepRefusal = () => {};
  private readonly address: MachineAddress;

  constructor(
    config: { deviceItem: DeviceItem },
    private readonly options: DeviceConnectorOptions,
  ) {
    super(config);
    this.stateHost = new ConnectStateHost(options.intent);
    this.address = new MachineAddress(this, {
      isMissed: () => this.shouldProbeLocalRecovery(),
      isReachable: (address) => this.isReachable(address),
      moveTo: (ip) => options.channels.moveDevice(config.deviceItem, ip),
    });
    markRaw(this);
  }

  get connectIntent(): ConnectIntent {
    return this.stateHost.context.intent;
  }

  /** Observable. */
  get reactiveConnected(): boolean {
    return this.stateHost.connected;
  }

  /** After the user has disconnected a machine, it may come online in the cloud again. That doesn't connect it. */
  override get isCloudConnected(): boolean {
    return this.stateHost.isCloudUp && super.isCloudConnected;
  }

  override get isBrokerLost(): boolean {
    const { account } = this.options;
    return this.isWanted() && this.mqttConnector !== undefined && account.isBrokerLost(this.deviceId);
  }

  get isFirmwareCloudBlocked(): boolean {
    return this.options.account.isFirmwareBlocked(this.config.deviceItem.id);
  }

  get isLocalUnreachable(): boolean {
    return this.isRefused || this.config.deviceItem.isLocalOnline === false;
  }

  /** Every channel that the machine can have now is up. */
  get isFullyConnected(): boolean {
    if (this.isOnlyMqttDevice) return this.isCloudConnected;
    if (this.options.account.isCloudChannelBlocked() || this.isFirmwareCloudBlocked)
      return this.isLocalConnected;
    if (this.isLocalUnreachable) return this.isCloudConnected;
    return this.isLocalConnected && this.isCloudConnected;
  }

  isDeviceItemCloudOnline(): boolean {
    return this.options.account.getDeviceOnline(this.config.deviceItem.id);
  }

  dispatch(event: ConnectIntentEvent): void {
    for (const { type } of this.stateHost.dispatch(event)) {
      if (type === 'SCHEDULE_RECONNECT') this.onScheduleReconnect?.();
      if (type === 'CANCEL_RECONNECT') this.onCancelReconnect?.();
    }
  }

  /** A machine that only one of the channels reaches is connected; only none is a failure. */
  async connect({ userInitiated = true } = {}): Promise<void> {
    this.hasClosed = false;
    const wasWanted = this.isWanted();
    if (userInitiated) {
      this.userConnects++;
      this.isRefused = false;
      this.dispatch({ type: 'USER_CONNECT' });
      // A tap on a connected machine must not make it look disconnected.
      if (this.isLocalConnected) this.dispatch({ type: 'LOCAL_UP' });
    } else if (!this.isWanted()) {
      this.logger.log('[intent 闸门] 无连接意图（用户已主动断开 / 尚未发起过连接），跳过本次自动连接');
      return;
    }
    const { account } = this.options;
    account.off('deviceOnlineChanged', this.onCloudOnlineChanged);
    account.on('deviceOnlineChanged', this.onCloudOnlineChanged);

    const wasConnected = this.isConnected;
    if (this.isDeviceItemCloudOnline()) this.setupCloudChannel();
    else if (this.isOnlyMqttDevice) throw new Error('当前设备 mqtt 离线，无法连接');

    const isLocalOnline = await this.checkLocalOnline();
    // Away from the machine, the user can't press its button, but he may have to stop it through the cloud.
    if (userInitiated && !isLocalOnline) await account.clearCloudBlockedByParity(this.config.deviceItem.id);
    this.isRefused &&= isLocalOnline;
    if (isLocalOnline && !this.isOnlyMqttDevice && !this.isRefused) {
      // The user may have left the machine before, though its cloud channel is still there.
      if (userInitiated) this.isAwaited = !(wasConnected && wasWanted);
      await this.waitWhileNeeded(this.setupLocalChannel());
      if (userInitiated) this.isAwaited = false;
    }
    if (this.isWanted() && !isLocalOnline && !this.isConnected)
      throw new Error('当前设备云端离线，局域网 ws 无法连接');

    if (this.isConnected !== wasConnected) this.handleConnect();
    this.notifyStatus();
    this.recoveryWatch.ensure();
    // With an old address the user would get the machine through the cloud alone, which carries no jobs.
    if (userInitiated) void this.address.ask();
  }

  /**
   * After a start of the app, the account is still being connected to the cloud. A user who has tapped a machine that only
   * the cloud reaches may have to stop it, and must not be told that it can't be reached.
   */
  async waitForCloud(): Promise<void> {
    const { account } = this.options;
    const isPossible = this.config.deviceItem.isBind && !account.isCloudChannelBlocked();
    if (!isPossible || !this.isWanted() || this.isConnected) return;
    await account.whenTried(CLOUD_PATIENCE_MS);
    // The cloud is only slow: it has still to tell which machines are online.
    if (account.mqttConnected) await account.whenTried(CLOUD_PATIENCE_MS);
  }

  /** Ends the LAN channel. The cloud channel is the account's, and goes with it. */
  disconnect(reason: DisconnectReason): void {
    if (reason === DisconnectReason.UserInitiated || reason === DisconnectReason.Unbind) {
      this.dispatch({ type: 'UNBIND' });
      this.recoveryWatch.stop('用户主动断开/解绑');
    }
    if (reason === DisconnectReason.Unbind) this.leaveCloud();
    if (this.wsConnector && this.isOwnerOf(this.wsConnector)) this.wsConnector.disconnect(reason);
  }

  /** Stops following the cloud, where the machine may come online for the next user, who has not connected it. */
  leaveCloud(): void {
    this.options.account.off('deviceOnlineChanged', this.onCloudOnlineChanged);
  }

  /**
   * The cloud's reports of a machine reach one connector alone. So this one passes them on to whoever still uses the last
   * one.
   */
  speakFor(last: DeviceConnector): void {
    this.mqttMessageHandler = last.mqttMessageHandler;
    this.disconnectHandler = (close) => {
      last.dispatch({ type: 'CLOUD_DOWN' });
      last.disconnectHandler?.(close);
    };
  }

  async checkLocalOnline(): Promise<boolean> {
    const { deviceItem } = this.config;
    const { id, deviceName, ip } = deviceItem;
    const subject = { id, deviceName, ip, debugMqttOnly: this.options.isMqttOnlyDebug() };
    this.logger.log('[局域网检测] 开始检测当前设备 IP', subject);
    const isLocalOnline = await this.isReachable(ip);
    deviceItem.isLocalOnline = isLocalOnline;
    this.logger.log('[局域网检测] 当前设备 IP 检测结果', { ...subject, isLocalOnline });
    return isLocalOnline;
  }

  shouldProbeLocalRecovery(): boolean {
    return this.isWanted() && !this.isOnlyMqttDevice && !this.isRefused && this.isMqttConnected;
  }

  async recoverLocalChannel(): Promise<void> {
    // The machine has not answered the question for its new address, so it is asked again. It may also still be at its old
    // one.
    if (this.address.isOwed) void this.address.ask();
    const { deviceItem } = this.config;
    if (!deviceItem.ip) return;
    deviceItem.isLocalOnline = !this.options.isMqttOnlyDebug() && (await this.isReachable(deviceItem.ip));
    if (!deviceItem.isLocalOnline) return;
    this.logger.log('[局域网恢复守望] 局域网已恢复，补建本地 WS', deviceItem.ip);
    await this.setupLocalChannel();
  }

  onLocalRecovered(): void {
    this.notifyStatus();
  }

  private isWanted(): boolean {
    return this.connectIntent === 'want';
  }

  /** An open channel proves more than a ping, and a machine on the USB cable may not answer pings at all. */
  private async isReachable(address: string): Promise<boolean> {
    if (!address) return false;
    const { channels, isReachable } = this.options;
    return channels.getConnectedConnection(address)?.isConnected === true || isReachable(address);
  }

  /**
   * Behind a VPN, or when another host has the machine's address, pings may be answered though no connection comes up. After
   * a while the user gets the machine through the cloud then, as he may have to stop it.
   */
  private async waitWhileNeeded(lan: Promise<void>): Promise<void> {
    const { channels } = this.options;
    // A handler of the refusal may throw. With a rejected `end`, each round of the loop would be over at once.
    const end = lan.catch((error) => this.logger.error('消息处理失败', failureRecord(error)));
    while (!(await succeeds(withTimeout(end, LAN_SILENCE_MS)))) {
      if (!this.isCloudConnected || channels.isAnswering(this.config.deviceItem.ip)) continue;
      void end.then(() => this.notifyStatus());
      break;
    }
  }

  private async setupLocalChannel(): Promise<void> {
    const { channels, account } = this.options;
    const { ip, id } = this.config.deviceItem;
    const { userConnects } = this;
    if (!this.isWanted()) return;
    try {
      const connector = await channels.getOrCreateConnection(ip, { interactiveAuth: true });
      admitMachine(connector, this.config.deviceItem);
      // The user has disconnected while the machine was still being connected.
      if (!this.isWanted()) return connector.disconnect(DisconnectReason.UserInitiated);
      if (!connector.isConnected) return;
      this.useLocalConnector(connector);
      if (connector.ip === this.config.deviceItem.ip) this.address.isChannelOutdated = false;
      this.hasClosed = false;
      this.isRefused = false;
      this.dispatch({ type: 'LOCAL_UP' });
      void account.clearCloudBlockedByParity(id);
    } catch (error) {
      this.logger.error('当前设备 ws 连接失败', failureRecord(error));
      // If the user has tapped since, a refusal of the earlier attempt doesn't count: the machine's button may admit him.
      if (!isAuthBlockedError(error) || userConnects !== this.userConnects) return;
      this.keepRefusal();
      // A user who follows a job through the cloud must not lose it when he comes home and the LAN refuses him.
      this.isRefused = !this.isAwaited && Boolean(id);
      if (this.isRefused) {
        if (PASSING_REFUSALS.includes(error.code))
          this.keepRefusal = startLimit(REFUSAL_MS, () => this.forgetRefusal());
        return;
      }
      this.dispatch({ type: 'AUTH_BLOCKED' });
      if (id) account.markCloudBlockedByParity(id);
    }
  }

  private forgetRefusal(): void {
    this.isRefused = false;
    this.recoveryWatch.ensure();
  }

  private useLocalConnector(connector: ProtocolConnector): void {
    const previous = this.wsConnector;
    this.wsConnector = connector;
    connector.messageHandler = (message) => {
      if (!connector.isConnected) return;
      this.missedReports.noteLan(message);
      this.messageHandler?.(message);
    };
    connector.disconnectHandler = this.handleLocalDisconnect;
    if (!previous || previous === connector) return;
    connector.adoptMediaStream(previous.releaseMediaStream());
    if (!this.isOwnerOf(previous)) return;
    previous.disconnectHandler = undefined;
    previous.disconnect(DisconnectReason.TransportError);
  }

  /** When a machine is bound again it gets another connector, which takes over the channel at its address. */
  private isOwnerOf(connector: ProtocolConnector): boolean {
    return connector.disconnectHandler === this.handleLocalDisconnect;
  }

  private setupCloudChannel(): void {
    const connector = this.options.channels.getOrCreateMqttConnection(this.config.deviceItem);
    this.mqttConnector = connector;
    connector.messageHandler = (message) => this.handleCloudMessage(message);
    connector.disconnectHandler = (close) => {
      this.dispatch({ type: 'CLOUD_DOWN' });
      this.notifyStatus();
      this.notifyDeviceDisconnectedOnce(close);
    };
    this.hasClosed = false;
    this.dispatch({ type: 'CLOUD_UP' });
    this.notifyStatus();
  }

  private readonly onCloudOnlineChanged = (id: string, isOnline: boolean, isListed = false): void => {
    if (id !== this.config.deviceItem.id) return;
    // The machine may have been away without the cloud noticing it.
    const wasAway = isOnline && !(isListed && this.stateHost.isCloudUp);
    if (!isOnline) {
      this.dispatch({ type: 'CLOUD_DOWN' });
    } else if (this.isWanted() && !this.stateHost.isCloudUp) {
      this.logger.log('[云上线] 补建云通道', id);
      this.setupCloudChannel();
      this.recoveryWatch.ensure();
    }
    if (wasAway) void this.address.ask();
  };

  private handleCloudMessage(message: ChannelMessage): void {
    this.address.follow(message);
    const isRecord =
      message.method === 'NOTIFY-RECORD' && modelOf(this.deviceInfo?.extId)?.link?.sendsRecords;
    if (!this.isLocalConnected || this.address.isChannelOutdated) {
      this.mqttMessageHandler?.(message);
    } else if (!isRecord) {
      this.missedReports.noteCloud(message, this.lastSignOfLan);
      this.wsConnector?.doubt();
    } else if (!this.missedReports.isEcho(message)) {
      this.mqttMessageHandler?.(message);
    }
  }

  private get lastSignOfLan(): number {
    return this.wsConnector?.heardAt ?? 0;
  }

  /** Passes on what only the cloud has reported while the LAN was already dead but still seemed alive, such as a flame. */
  private handOverMissedReports(): void {
    const missed = this.missedReports.takeSince(this.lastSignOfLan);
    if (!this.isWanted()) return;
    for (const message of missed) {
      try {
        this.mqttMessageHandler?.(message);
      } catch (error) {
        // Not thrown, or nobody would hear that the LAN is lost.
        this.logger.error('消息处理失败', failureRecord(error));
      }
    }
  }

  private readonly handleLocalDisconnect = (close: CloseRecord): void => {
    this.dispatch({ type: 'LOCAL_DOWN' });
    void this.address.ask();
    // Passed on first, as they are older than the state that is read from now on.
    this.handOverMissedReports();
    this.notifyStatus();
    this.wsDisconnectHandler?.(close);
    this.notifyDeviceDisconnectedOnce(close);
    this.recoveryWatch.ensure();
  };

  private notifyStatus(): void {
    this.connectStatusChangeHandler?.(this.isLocalConnected, this.isCloudConnected);
  }

  private notifyDeviceDisconnectedOnce(close: CloseRecord): void {
    if (this.hasClosed || this.isConnected) return;
    this.hasClosed = true;
    this.disconnectHandler?.(close);
  }
}
