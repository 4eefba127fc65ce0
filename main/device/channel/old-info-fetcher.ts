/*
 * Asks a machine of the old protocol for its info and its logs over plain HTTP. The lower class
 * takes the address from a connection's context and hands it to the upper one, which sends the
 * request and turns a failure into undefined. So callers see no rejection and have to check for a
 * missing result.
 */
import type { HttpClient } from '@/common/http-client';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import { createLogger } from '@/main/bridge/logger';
import type { ConnectorContext, InfoFetcher } from '../wire/connector-context';
import { modelOfFirmware } from './firmware-models';
import { firmwareVersion, type ReportedInfo, toDeviceInfo } from './reported-info';

const logger = createLogger('[OldInfoFetcher]');

const HTTP_PORT = '8080';
/**
 * Half an hour in milliseconds, as the same field takes timeoutMs for the info.
 */
const LOG_TIMEOUT = 1_800_000;

/** The HTTP port of the old protocol. It answers without a connection, so it also shows which protocol a machine speaks. */
export class OldDeviceHttp {
  constructor(private readonly http: Pick<HttpClient, 'send'>) {}

  async getInfo(address: string, timeoutMs = 3000): Promise<DeviceInfo | undefined> {
    logger.log('[设备信息] 开始获取设备信息');
    try {
      const reply = await this.http.send<{ data: ReportedInfo }>({
        url: `http://${address}:${HTTP_PORT}/device/machineInfo`,
        timeout: timeoutMs,
        // With a cache, the browser would let this wait for the answer to a lost question, though the machine is back.
        cache: 'no-store',
      });
      // The outer data is the body of the HTTP reply, the inner one the field in which the machine
      // wraps its info.
      const info = reply.data.data;
      const version = firmwareVersion(info);
      return toDeviceInfo(info, {
        extId: info.deviceCode || modelOfFirmware(version) || info.machineType,
        version,
        ip: info.ip?.['wlan0-ip'] ?? '',
        machineType: info.machineType ?? '',
      });
    } catch {
      logger.info('[旧协议] 获取设备信息失败（新协议设备属正常）');
      return undefined;
    }
  }

  async getDeviceLogs(address: string): Promise<Blob | undefined> {
    try {
      const reply = await this.http.send<Blob>({
        url: `http://${address}:${HTTP_PORT}/dev/log`,
        responseType: 'blob',
        timeout: LOG_TIMEOUT,
      });
      return reply.data;
    } catch (error) {
      logger.error('[旧协议] 设备日志获取失败', error);
      return undefined;
    }
  }
}

export class OldInfoFetcher implements InfoFetcher {
  constructor(private readonly device: OldDeviceHttp) {}

  async getInfo(context: ConnectorContext, timeoutMs = 3000): Promise<DeviceInfo | undefined> {
    context.logger.log('[设备信息] 开始获取');
    const info = await this.device.getInfo(context.ip, timeoutMs);
    if (info) context.logger.log('[设备信息] 设备信息获取成功');
    return info;
  }

  async getDeviceLogs(context: ConnectorContext): Promise<Blob | undefined> {
    context.logger.log('[日志] 开始获取设备日志');
    const file = await this.device.getDeviceLogs(context.ip);
    if (file) context.logger.log('[日志] 设备日志获取成功');
    return file;
  }

  buildRequestBaseUrl(address: string, port: string | number = HTTP_PORT): string {
    return `http://${address}:${port}`;
  }
}
