/*
 * Picks a channel for each request at the moment it is sent: the LAN if it is connected, otherwise
 * the cloud. The two connectors are public fields that are set from outside, and the getters read
 * them anew each time, so a change of channel needs no further step here. Operations and requests
 * enter through the pipeline, which is given this object and not one of the channels. What needs
 * the LAN is refused while the machine is reached through the cloud alone.
 */
import { BusinessError, CheckKey } from '@/common/business-error';
import { EventEmitter } from '@/common/events';
import { buildInstanceId, canonicalExtId } from '@/common/instance-id';
import type { Logger } from '@/common/log';
import type { ApiEntry, ApiOperation, DeviceRequest } from '@/ext-framework/contract/device-api';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { ExtConnector } from '@/ext-framework/contract/ext';
import { createLogger } from '@/main/bridge/logger';
import { ConnectorEvent, type ProtocolConnector } from '../channel/protocol-connector';
import type { DeviceItem } from '../list/device-item';
import type { RequestEntry, RequestRecord } from '../wire/connector-context';
import { isStopDue } from '../wire/late-stops';
import { RequestPipeline } from '../wire/request-pipeline';
import { onlyMqttDeviceCodes } from './mqtt-only-models';

/** The two channels to one machine as one: callers need not know which of them is up. */
export class DeviceChannels
  extends EventEmitter<Record<typeof ConnectorEvent.CONNECTED, []>>
  implements ExtConnector
{
  readonly logger: Logger = createLogger(() => this.logPrefix);
  wsConnector: ProtocolConnector | undefined;
  mqttConnector: ProtocolConnector | undefined;

  /**
   * Bound to this object, so operations that it makes outlive the loss of either connector.
   */
  private readonly pipeline = new RequestPipeline(this);
  private initialInfo: DeviceInfo | undefined;

  constructor(readonly config: { deviceItem: DeviceItem }) {
    super();
  }

  get isLocalConnected(): boolean {
    return this.wsConnector?.isConnected === true;
  }

  get isCloudConnected(): boolean {
    return this.mqttConnector?.isConnected === true;
  }

  /**
   * Lets requestByCloud through while the cloud channel is down, which happens only where this
   * getter is overridden.
   */
  get isBrokerLost(): boolean {
    return false;
  }

  get isConnected(): boolean {
    return this.isLocalConnected || this.isCloudConnected;
  }

  /**
   * Means that the cloud is the sole channel. With both channels up this is false, though
   * isCloudConnected is true.
   */
  get isMqttConnected(): boolean {
    return !this.isLocalConnected && this.isCloudConnected;
  }

  /**
   * Falls back to the cloud connector without looking whether it is connected, so a value here
   * doesn't prove that a channel is up.
   */
  get activeConnector(): ProtocolConnector | undefined {
    return this.isLocalConnected ? this.wsConnector : this.mqttConnector;
  }

  get isNewProtocol(): boolean {
    return this.activeConnector?.isNewProtocol ?? true;
  }

  get isStopDue(): boolean {
    return isStopDue(this.ip);
  }

  get logPrefix(): string {
    return this.activeConnector?.logPrefix ?? 'DeviceConnector';
  }

  /**
   * Comes from the LAN connector even after that has lost its connection, and is empty if there is
   * none.
   */
  get ip(): string {
    return this.wsConnector?.ip ?? '';
  }

  get deviceId(): string {
    return this.mqttConnector?.onlineDeviceId ?? '';
  }

  get deviceInfo(): DeviceInfo | undefined {
    return this.wsConnector?.deviceInfo ?? this.mqttConnector?.deviceInfo ?? this.initialInfo;
  }

  /**
   * Sets only the fallback. While a connector has its own information, the getter goes on
   * returning that, so a value set here may not be the one read back.
   */
  set deviceInfo(info: DeviceInfo | undefined) {
    this.initialInfo = info && { ...info, extId: canonicalExtId(info.extId) };
  }

  get baseInstanceId(): string {
    return buildInstanceId(this.deviceInfo?.extId ?? '', this.deviceInfo?.snCode);
  }

  /**
   * Uses || because an empty id must also give way to the next source, which ?? would not do.
   */
  get instanceId(): string {
    return this.wsConnector?.instanceId || this.mqttConnector?.instanceId || this.baseInstanceId;
  }

  get isOnlyMqttDevice(): boolean {
    return onlyMqttDeviceCodes.includes(this.config.deviceItem.deviceCode);
  }

  handleConnect(): void {
    this.emit(ConnectorEvent.CONNECTED);
  }

  updateConfig(config: Partial<DeviceChannels['config']>): void {
    // Object.assign changes the same object, so the comparison needs a text taken beforehand. It
    // decides only about the log line, as the new values are assigned in any case.
    const before = JSON.stringify(this.config);
    Object.assign(this.config, config);
    if (JSON.stringify(this.config) !== before) this.logger.log('更新连接配置');
  }

  apiParserNext(entries: ApiEntry[], address: string): Record<string, ApiOperation> {
    return this.pipeline.apiParserNext(entries, address);
  }

  request<T = unknown>(entry: RequestEntry, args?: DeviceRequest): Promise<T> {
    return this.pipeline.request<T>(entry, args);
  }

  async sendRequest(entry: RequestEntry, record: RequestRecord): Promise<unknown> {
    const { upload, download, port } = entry;
    // The cloud carries no files, and its answer to such a request would pass for the machine's.
    const requiresLocal = Boolean(entry.requiresLocal || upload || download);
    // Nothing is awaited between here and the sending, so the channel that is checked is also the
    // one that is used.
    const { isLocalConnected, isCloudConnected, activeConnector } = this;
    // Must come before the general check below. With the LAN down and the cloud up both would
    // apply to an upload, and the caller would be told COMMON_DISCONNECTED instead of
    // COMMON_CLOUD_ONLY.
    if (requiresLocal && this.isMqttConnected) {
      const code = CheckKey.COMMON_CLOUD_ONLY;
      const { url, method } = record;
      const facts = { code, url, method, requiresLocal, isLocalConnected, isCloudConnected };
      this.logger.warn('[云连接限制] requiresLocal 接口被拦截', facts);
      throw new BusinessError(code, 'cloud only connection not supported');
    }
    // Fails here, as an empty answer would pass for a success.
    if (!activeConnector || (requiresLocal && !isLocalConnected))
      throw new BusinessError(CheckKey.COMMON_DISCONNECTED, 'device disconnected');
    // The operation may have been made for the other channel, or for an earlier address of the machine.
    const baseURL = activeConnector.buildRequestBaseUrl(activeConnector.ip, port);
    // The new address comes after the spread, so it replaces one that the record already carries.
    return activeConnector.sendRequest(entry, { ...record, baseURL });
  }

  /**
   * Takes the cloud even when the LAN is up. A class that overrides isBrokerLost may return true
   * only while there is a cloud connector, as the call below relies on one.
   */
  async requestByCloud<T = unknown>(entry: ApiEntry, request?: DeviceRequest): Promise<T> {
    if (!this.isCloudConnected && !this.isBrokerLost)
      throw new BusinessError(CheckKey.COMMON_DISCONNECTED, 'device disconnected');
    return this.mqttConnector!.request<T>(entry, request);
  }

  async assertAddress(): Promise<void> {
    // The LAN is looked at after this wait, not before, because the connection may have ended
    // meanwhile. Without a LAN connector the call is skipped and the next check fails.
    await this.wsConnector?.assertAddress();
    // The cloud has no address to send to.
    if (!this.isLocalConnected) throw new BusinessError(CheckKey.COMMON_DISCONNECTED, 'device disconnected');
  }

  buildRequestBaseUrl(address: string, port: string | number = '8080'): string {
    return this.activeConnector?.buildRequestBaseUrl(address, port) ?? '';
  }

  async getInfo(timeoutMs = 3000): Promise<DeviceInfo | undefined> {
    return this.activeConnector?.getInfo(timeoutMs);
  }

  async getDeviceLogs(): Promise<Blob | undefined> {
    return this.activeConnector?.getDeviceLogs();
  }

  /**
   * Resolves without a stream when the LAN is down, so success here doesn't mean that pictures
   * will come.
   */
  async openMediaStream(camera = ''): Promise<void> {
    if (this.isLocalConnected) await this.wsConnector!.openMediaStream(camera);
    else this.logger.log('[视频流] WS 未连接（仅云通道在线），无法拉 LAN 视频流');
  }

  /**
   * Doesn't ask for a connected LAN as opening does, so a stream can still be closed after the
   * connection is lost.
   */
  closeMediaStream(): void {
    this.wsConnector?.closeMediaStream();
  }
}
