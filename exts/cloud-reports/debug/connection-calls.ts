import type { DebugValues } from '@/ui/dev-kit/debug-action';
import type { CallHistory } from '@/ui/dev-kit/use-call-history';
import { extService, type FoundDevice, type HostExtService, summaryOf } from './host-services';

/** The fields that these calls read. */
export const connectionValues = {
  connectIp: '',
  connectId: '',
  reconnectInstanceId: '',
  disconnectIp: '',
  closeConnectInstanceId: '',
};

/** Fills the fields with what a scan has found. */
export function chooseDevice(values: DebugValues, { usbIp, ip, id }: FoundDevice): void {
  Object.assign(values, { connectIp: usbIp || ip, connectId: id });
}

/** The calls to the host's service about finding, connecting and leaving machines. */
export function connectionCalls(
  { run, runNow, refuse }: CallHistory,
  values: DebugValues,
  closeKey: keyof typeof connectionValues = 'closeConnectInstanceId',
) {
  const typed = (key: keyof typeof connectionValues) => String(values[key] ?? '').trim();
  const withService = (method: string, work: (service: HostExtService) => unknown) => () => {
    const service = extService();
    return service ? work(service) : refuse(method, 'kwsExtService 不可用');
  };
  /** The typed machine, else the current one. */
  const withInstance = (
    method: string,
    key: keyof typeof connectionValues,
    work: (service: HostExtService, instanceId: string) => unknown,
  ) =>
    withService(method, (service) => {
      const instanceId = typed(key) || service.currentInstanceId?.();
      return instanceId ? work(service, instanceId) : refuse(method, '无可用 instanceId');
    });

  return {
    scan: withService('scanDevice', (service) => run('scanDevice', {}, () => service.scanDevice())),
    stopScan: withService('stopScanDevice', (service) =>
      runNow('stopScanDevice', undefined, () => service.stopScanDevice()),
    ),
    connect: withService('connectExtSimple', (service) => {
      const address = Object.fromEntries(
        Object.entries({ ip: typed('connectIp'), id: typed('connectId') }).filter(([, text]) => text),
      );
      if (!Object.keys(address).length) return refuse('connectExtSimple', '请输入 IP 或 ID');
      return run('connectExtSimple', address, async () => summaryOf(await service.connectExtSimple(address)));
    }),
    reconnect: withInstance('reconnectDevice', 'reconnectInstanceId', (service, instanceId) =>
      run('reconnectDevice', { instanceId }, () => service.reconnectDevice(instanceId)),
    ),
    disconnect: withService('disconnectDevice', (service) => {
      const ip = typed('disconnectIp');
      if (!ip) return refuse('disconnectDevice', '请输入 IP');
      return run('disconnectDevice', { ip }, () => service.disconnectDevice(ip));
    }),
    close: withInstance('closeConnect', closeKey, (service, instanceId) =>
      runNow('closeConnect', { instanceId }, () => service.closeConnect(instanceId)),
    ),
    clear: withService('clearDevice', (service) =>
      runNow('clearDevice', undefined, () => service.clearDevice()),
    ),
    uploadLog: withService('uploadDeviceLog', (service) =>
      run('uploadDeviceLog', undefined, () => service.uploadDeviceLog()),
    ),
  };
}
