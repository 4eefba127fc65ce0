import { computed, shallowReactive, shallowRef } from 'vue';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import { createLogger } from '@/main/bridge/logger';
import { coverOf } from '../assets/device-assets';
import { type BindDevicesReply, BoundDevices } from './bound-devices';
import type { DeviceConnections } from './device-connections';
import { type DeviceFilter, isValidDeviceType } from './device-filter';
import { type DeviceItem, hasLostAddress } from './device-item';
import { createRow } from './device-rows';
import type { KeptMachines } from './kept-machines';
import { LanWatch } from './lan-watch';
import { completeMockDevice } from './mock-devices';
import { ShownList } from './shown-list';
import { UsbLink, type UsbServices } from './usb-link';

const logger = createLogger('[OnlineDeviceManager]');

export interface OnlineDeviceServices extends Omit<UsbServices, 'getOrCreateConnection'> {
  requestBindDevices(): Promise<BindDevicesReply>;
  readMockDevices(): DeviceItem[];
  kept: Pick<KeptMachines, 'read' | 'write'>;
  connections: DeviceConnections;
}

/**
 * The machines that the user can pick: those of the account, development entries and the one on the USB port.
 * While a scan runs, the list follows who is reachable.
 */
export class OnlineDeviceManager {
  /** The row that the connection diagnosis is about. */
  curFailDeviceId = '';

  /** The list of the native screens, and of all callers without one of their own. */
  private readonly commonList: ShownList = this.createList({});
  /** The lists that follow who is reachable. */
  private readonly followed = shallowReactive(new Set<ShownList>());
  private readonly bound: BoundDevices;
  private readonly mockRows = shallowRef<readonly DeviceItem[]>([]);
  private readonly lan: LanWatch;
  private readonly usb: UsbLink;
  private scan: AbortController | undefined;

  constructor(private readonly services: OnlineDeviceServices) {
    const { connections } = services;
    this.bound = new BoundDevices({
      request: services.requestBindDevices,
      createRow: (device) => this.createRow(device),
      onList: (devices) => connections.updateBindDeviceList(devices),
      kept: services.kept,
    });
    this.lan = new LanWatch(
      () => this.wifiDeviceList.filter((device) => this.isFollowed(device)),
      services.ping,
    );
    this.usb = new UsbLink({
      ...services,
      getOrCreateConnection: (address) => connections.getOrCreateConnection(address),
    });
  }

  get isScanning(): boolean {
    return this.scan !== undefined;
  }

  get deviceList(): readonly DeviceItem[] {
    return this.commonList.devices.value;
  }

  /** A list of its own: what it shows doesn't change the others. Without a filter it is empty at first. */
  createList(filter?: DeviceFilter): ShownList {
    return new ShownList(() => this.listedDevices.value, filter);
  }

  /** Every known machine, shown or not. One that is on the USB port and in the account has both its rows. */
  get allDevices(): readonly DeviceItem[] {
    const usbRow = this.usbDeviceItem.value;
    return usbRow ? [usbRow, ...this.wifiDeviceList] : this.wifiDeviceList;
  }

  /** The account's machines, followed by the development entries. */
  get wifiDeviceList(): readonly DeviceItem[] {
    return [...this.bound.rows.value, ...this.mockRows.value];
  }

  findDevice(id: string): DeviceItem | undefined {
    return this.allDevices.find((device) => device.id === id);
  }

  getConnectFailDevice(): DeviceItem | DeviceInfo {
    const row = this.wifiDeviceList.find(({ id }) => id === this.curFailDeviceId);
    return row ?? { ...this.usbDeviceInfo, usbIp: this.usbIp };
  }

  getUserBindDevices(): Promise<DeviceItem[] | undefined> {
    return this.bound.fetch();
  }

  /** Whether a machine of the account still has the address; undefined while nobody can tell. */
  async isStillAt(id: string, address: string): Promise<boolean | undefined> {
    const told = await this.getUserBindDevices();
    const listed = told?.find((device) => device.id === id);
    // Native screens may connect a machine before any scan.
    const device = told && (this.findDevice(id) ?? listed);
    if (!device) return undefined;
    // The row may be from a time when the machine was off, or the app without internet.
    const { isOnline } = listed ?? device;
    return (
      address === this.usbIp || (device.ip === address && !hasLostAddress({ ip: address, isOnline }, told))
    );
  }

  /** Lists the account's machines without a scan, for callers that need one of them before the user opens a list. */
  listBoundDevices(): Promise<void> {
    return this.bound.refresh(new AbortController().signal);
  }

  removeBoundDevice(id: string): void {
    this.bound.remove(id);
  }

  /** Another user has signed in. */
  clearBoundDevices(): void {
    this.bound.clear();
  }

  get usbIp(): string {
    return this.usb.usbIp;
  }

  set usbIp(address: string) {
    this.usb.usbIp = address;
  }

  get usbDeviceInfo(): DeviceInfo | undefined {
    return this.usb.deviceInfo;
  }

  get aoaIp(): string {
    return this.usb.aoaIp;
  }

  get aoaPort(): number {
    return this.usb.aoaPort;
  }

  checkUSBDevice(): Promise<boolean> {
    return this.usb.check();
  }

  clearUsbInfo(): void {
    this.usb.clear();
  }

  /** Completes when the account's machines are listed; the scan goes on until it is stopped. */
  async scanDevice(filter: DeviceFilter = {}, list = this.commonList): Promise<void> {
    if (this.isScanning) {
      logger.log('[扫描] 正在扫描设备,停止扫描');
      this.endScan({ resetHysteresis: false });
    }
    logger.log('[扫描] 开始扫描设备');
    this.scan = new AbortController();
    const { signal } = this.scan;
    list.filter.value = filter;
    this.followed.add(list);
    this.usb.startScan();
    this.listMockDevices();
    // Machines that are known already don't wait for the cloud.
    this.lan.start();
    await this.bound.refresh(signal);
    if (signal.aborted) return;
    this.lan.start();
    this.bound.start();
  }

  /** The scan ends when the last list stops following it. */
  stopScanDevice({ resetHysteresis = true } = {}, list = this.commonList): void {
    this.followed.delete(list);
    if (!this.followed.size) this.endScan({ resetHysteresis });
  }

  private endScan({ resetHysteresis }: { resetHysteresis: boolean }): void {
    this.scan?.abort();
    this.scan = undefined;
    logger.log('[扫描] 停止扫描');
    this.bound.stop();
    this.lan.stop();
    this.usb.stopScan();
    if (resetHysteresis) {
      this.bound.reset();
      this.lan.reset();
    }
    this.services.connections
      .stopWifiList()
      .catch((error) => logger.warn('[扫描] 停止局域网搜索失败', error));
  }

  /** The account's row of the machine on the USB port, whose USB row is shown instead. */
  private readonly hiddenRow = computed(() => {
    const sn = this.usbDeviceInfo?.sn;
    return sn ? this.wifiDeviceList.find((device) => device.sn === sn) : undefined;
  });
  private readonly findConnectedInfo = (key: string) => this.services.connections.getConnectedInfo(key);
  /** The machine may have been connected before its cable was plugged in. */
  private readonly findUsbInfo = (key: string) => {
    const { value: hidden } = this.hiddenRow;
    const info = this.findConnectedInfo(key);
    return info ?? (hidden && this.findConnectedInfo(`${hidden.ip}-${hidden.id}`));
  };
  private readonly usbWifi = computed(() => this.hiddenRow.value?.wifi ?? 'USB');

  private readonly usbDeviceItem = computed(() => {
    const { deviceInfo, usbIp } = this.usb;
    if (!deviceInfo || !usbIp) return undefined;
    const { name = '', extId = '', sn = '' } = deviceInfo;
    const item = {
      id: usbIp,
      ip: usbIp,
      usbIp,
      sn,
      deviceName: name,
      deviceCode: extId,
      deviceImage: coverOf(extId),
      wifi: this.usbWifi.value,
      isOnline: false,
      isLocalOnline: true,
      isBind: false,
    };
    return createRow(item, this.findUsbInfo);
  });

  /** Each machine only once. */
  private readonly listedDevices = computed(() => {
    const usbRow = this.usbDeviceItem.value;
    return this.allDevices.filter((device) => device === usbRow || !usbRow?.sn || device.sn !== usbRow.sn);
  });

  private isFollowed(device: DeviceItem): boolean {
    return [...this.followed].some(({ filter }) => isValidDeviceType(device, filter.value ?? {}));
  }

  private createRow(device: DeviceItem): DeviceItem {
    return createRow(device, this.findConnectedInfo);
  }

  private listMockDevices(): void {
    const listed = this.mockRows.value;
    this.mockRows.value = this.services
      .readMockDevices()
      .map((device) => listed.find(({ id }) => id === device.id) ?? this.createRow(device));
    for (const row of this.mockRows.value) {
      void completeMockDevice(row, (address) => this.services.connections.getDeviceInfo(address));
    }
  }
}
