import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { ConnectorContext, InfoFetcher } from '../wire/connector-context';
import { firmwareVersion, type ReportedInfo, toDeviceInfo } from './reported-info';

const LOG_TIMEOUT = 60_000;
const LOG_FILE_TIMEOUT = 60_000_000;
const LOG_FILE_TYPE = 5;

/** Asks a machine of the new protocol over its instruction channel. */
export class NewInfoFetcher implements InfoFetcher {
  async getInfo(context: ConnectorContext, timeoutMs = 3000): Promise<DeviceInfo | undefined> {
    const { logger, ip } = context;
    const ask = async (url: string) => {
      const question = { url, timeout: timeoutMs };
      const info = await context.request<ReportedInfo>(question);
      // The cloud may only confirm that it has delivered the question. Then the machine's answer comes as a message.
      return Object.keys(info).length ? info : context.request<ReportedInfo>({ ...question, mqtt: true });
    };
    logger.log('[设备信息] 开始获取设备信息');
    try {
      const info = await ask('/device/machineInfo').catch(() => ask('/platform/device/machine-info'));
      const ethIp = info.ip?.['eth0-0-ip'];
      const device = toDeviceInfo(info, {
        extId: info.deviceCode,
        version: firmwareVersion(info) || info.firmware?.version || '',
        ip: info.ip?.['wlan0-ip'] || ip,
        machineType: info.machineType || info.deviceCode || '',
      });
      return ethIp ? { ...device, ethIp } : device;
    } catch (error) {
      logger.error('获取设备信息失败', error);
      return undefined;
    }
  }

  async getDeviceLogs({ logger, request }: ConnectorContext): Promise<Blob | undefined> {
    logger.log('[日志] 开始获取设备日志');
    try {
      const { filename } = await request<{ filename: string }>({
        url: '/log',
        method: 'get',
        timeout: LOG_TIMEOUT,
      });
      const file = await request<Blob>({
        url: '/download/file',
        download: true,
        timeout: LOG_FILE_TIMEOUT,
        responseType: 'blob',
        params: { filetype: LOG_FILE_TYPE, filename },
      });
      logger.log('[日志] 设备日志获取成功');
      return file;
    } catch (error) {
      logger.error('[日志] 设备日志获取失败', error);
      return undefined;
    }
  }

  /** Without a port the base URL is empty, and requests go through the instruction channel. */
  buildRequestBaseUrl(address: string, port?: string | number): string {
    return port ? `http://${address}:${port}` : '';
  }
}
