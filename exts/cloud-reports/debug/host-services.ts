import type { PlainRecord } from '@/common/records';
import type { Ext } from '@/ext-framework/contract/ext';
import { hostPage } from '@/ext-framework/contract/host-page';

/** What debug pages call of the host's own service. */
export interface HostExtService {
  connected(): boolean;
  extId(): string | undefined;
  currentInstanceId(): string | undefined;
  currentStatus(): string | undefined;
  deviceInfo(): PlainRecord;
  deviceData(): PlainRecord;
  ext(): unknown;
  scanDevice(): Promise<unknown>;
  stopScanDevice(): void;
  connectExtSimple(address: { ip?: string; id?: string }): Promise<unknown>;
  reconnectDevice(instanceId: string): Promise<unknown>;
  disconnectDevice(ip: string): Promise<unknown>;
  closeConnect(instanceId: string): void;
  clearDevice(): void;
  uploadDeviceLog(): Promise<unknown>;
}

interface DebuggedPage {
  KWS?: { kwsExtService?: HostExtService };
  mqttClient?: { mqttConnected?: unknown };
  QO?: {
    deviceManager?: { connectStatus?: Record<string, { ip?: string } | undefined> };
    onlineDeviceManager?: { deviceList?: unknown };
  };
}

const page = hostPage as unknown as DebuggedPage;

/** Read anew each time: a page outside the app has none. */
export const extService = (): HostExtService | undefined => page.KWS?.kwsExtService;
export const isAccountOnline = (): boolean => page.mqttClient?.mqttConnected === true;
export const addressOf = (instanceId: string): string =>
  page.QO?.deviceManager?.connectStatus?.[instanceId]?.ip ?? '';

/** An extension holds the whole host, and the user's token with it: this much of it may be shown. */
export function summaryOf(ext: unknown): object | undefined {
  if (!ext) return undefined;
  const { id, instanceId, version, connected } = ext as Ext;
  return { id, instanceId, version, connected };
}

/** A machine that a scan has found. */
export interface FoundDevice {
  id: string;
  instanceId?: string;
  deviceName: string;
  ip: string;
  usbIp?: string;
  wifi?: string;
  isOnline: boolean;
  isLocalOnline: boolean;
  isConnected: boolean;
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined);

export function foundDevices(): FoundDevice[] {
  const list = page.QO?.onlineDeviceManager?.deviceList;
  if (!Array.isArray(list)) return [];
  return list.map((device) => ({
    id: String(device.id ?? ''),
    instanceId: textOf(device.instanceId),
    deviceName: textOf(device.deviceName)?.trim() ? device.deviceName : '未命名设备',
    ip: textOf(device.ip) ?? '',
    usbIp: textOf(device.usbIp),
    wifi: textOf(device.wifi),
    isOnline: Boolean(device.isOnline),
    isLocalOnline: Boolean(device.isLocalOnline),
    isConnected: Boolean(device.isConnected),
  }));
}

/** Where the current machine is reached; nothing when nobody knows. */
export function currentAddress(): string {
  const service = extService();
  const id = service?.currentInstanceId?.() ?? '';
  const known = id && addressOf(id);
  if (known) return known;
  const told = textOf(service?.deviceInfo().ip);
  if (told?.trim()) return told;
  const found = id
    ? foundDevices().find((device) => device.instanceId === id || device.id === id)
    : undefined;
  return found?.usbIp || found?.ip || '';
}
