import { shallowRef } from 'vue';
import { startLimit } from '@/common/timing';
import { createLogger } from '@/main/bridge/logger';
import { type BindDeviceRecord, handleBindDevice } from './bind-device';
import { isCloudFirmwareTooOld } from './cloud-firmware';
import type { DeviceItem } from './device-item';
import { followAddress, updateRow } from './device-rows';
import { logSample } from './hysteresis-log';
import type { KeptMachines } from './kept-machines';
import { OnlineHysteresis } from './online-hysteresis';
import { PassLoop } from './pass-loop';

const logger = createLogger('[BoundDevices]');

/** Without internet the cloud's answer may take far longer than a user beside a running machine can wait. */
const SILENCE_MS = 1000;

export interface BindDevicesReply {
  code: number;
  message?: string;
  /** Some servers send null for an account without machines, for the list or for all of it. */
  data: { list: BindDeviceRecord[] | null } | null;
}

export interface BoundDevicesOptions {
  request(): Promise<BindDevicesReply>;
  createRow(device: DeviceItem): DeviceItem;
  /** Called with every list that the cloud gives, with the cloud's own word on who is online. */
  onList(devices: readonly DeviceItem[]): void;
  kept: Pick<KeptMachines, 'read' | 'write'>;
}

/** A record that can't be read is left out; the others are still listed. */
function readDevice(record: BindDeviceRecord): DeviceItem[] {
  try {
    return [handleBindDevice(record)];
  } catch (error) {
    logger.error('[设备列表] 无法读取的设备记录', record, error);
    return [];
  }
}

/** The rows of the account's machines, kept up to date from the cloud. */
export class BoundDevices {
  readonly rows = shallowRef<readonly DeviceItem[]>([]);
  private readonly hysteresis = new OnlineHysteresis();
  private readonly loop = new PassLoop((signal) => this.refresh(signal));
  private lastCount = -1;
  /** How often machines were removed here. */
  private removals = 0;

  constructor(private readonly options: BoundDevicesOptions) {}

  /** Refreshes the rows again and again, first after a while. */
  start(): void {
    this.loop.start({ delayed: true });
  }

  stop(): void {
    this.loop.stop();
  }

  reset(): void {
    this.hysteresis.reset();
  }

  clear(): void {
    this.removals++;
    this.rows.value = [];
    this.options.kept.write([]);
    this.hysteresis.reset();
  }

  remove(id: string): void {
    this.removals++;
    const { kept } = this.options;
    kept.write(kept.read().filter((machine) => machine.id !== id));
    const rest = this.rows.value.filter((row) => row.id !== id);
    if (rest.length < this.rows.value.length) this.rows.value = rest;
  }

  /** The machines as the cloud lists them; undefined if it gives no list. */
  async fetch(): Promise<DeviceItem[] | undefined> {
    const { removals } = this;
    try {
      const { code, message, data } = await this.options.request();
      if (code !== 0) throw new Error(message);
      const list = data === null ? null : data.list;
      const devices = list === null ? [] : list.flatMap(readDevice);
      this.logCount(devices.length);
      this.followAddresses(devices);
      if (removals === this.removals) this.options.kept.write(devices);
      return devices;
    } catch (error) {
      logger.error('[设备列表] 获取绑定设备失败', error);
      return undefined;
    }
  }

  /** Without an answer from the cloud the rows stay as they are. After a start of the app, the last stored list is shown. */
  async refresh(signal: AbortSignal): Promise<void> {
    const stopLimit = startLimit(SILENCE_MS, () => this.listKept(signal));
    let removals: number;
    let devices: DeviceItem[] | undefined;
    // Asks again after a removal: an older answer would bring the machine back, or show those of the last user.
    do {
      removals = this.removals;
      devices = await this.fetch();
    } while (devices && !signal.aborted && removals !== this.removals);
    stopLimit();
    if (!devices) return this.listKept(signal);
    if (signal.aborted) return;
    this.options.onList(devices);
    const listed = this.rows.value;
    const known = new Map(listed.map((row) => [row.id, row]));
    const rows = devices.map((device) => this.toRow(device, known.get(device.id)));
    if (rows.length !== listed.length || rows.some((row, at) => row !== listed[at])) this.rows.value = rows;
    this.hysteresis.retain(devices.map(({ id }) => id));
  }

  private listKept(signal: AbortSignal): void {
    if (signal.aborted || this.rows.value.length) return;
    const devices = this.options.kept.read().flatMap(readDevice);
    if (devices.length) this.rows.value = devices.map((device) => this.options.createRow(device));
  }

  /** Done without a scan, too: a router that restarts gives out new addresses, while machines are at work. */
  private followAddresses(devices: readonly DeviceItem[]): void {
    for (const row of this.rows.value) followAddress(row, devices.find(({ id }) => id === row.id) ?? row);
  }

  private toRow(device: DeviceItem, row: DeviceItem | undefined): DeviceItem {
    const shown = { ...device, isOnline: this.isShownOnline(device) };
    if (!row) return this.options.createRow(shown);
    updateRow(row, shown);
    return row;
  }

  private isShownOnline(device: DeviceItem): boolean {
    const sample = this.hysteresis.push(device.id, device.isOnline);
    logSample(logger, '云端', device, sample, this.hysteresis);
    return sample.value && !isCloudFirmwareTooOld(device.deviceCode, device.firmwareVersion);
  }

  private logCount(count: number): void {
    if (count === this.lastCount) return;
    const last = this.lastCount < 0 ? '首次' : this.lastCount;
    logger.log('[设备列表] 绑定设备获取成功', { 数量: count, 上次: last });
    this.lastCount = count;
  }
}
