import { failureRecord } from '@/common/failure-text';
import { backoff, sleep } from '@/common/timing';
import type { KeyValueStorage } from '@/ext-framework/contract/app-context';
import type { Ext } from '@/ext-framework/contract/ext';
import { owedAlarms } from '@/ext-framework/contract/owed-alarms';
import { createLogger } from '@/main/bridge/logger';
import type { DeviceItem } from '../list/device-item';
import { findDevice, type KnownDevices } from './connect-flow';

const LOOK_MS = 10_000;
/**
 * The pause between two visits to one device. It grows with each failed visit, since visits may disturb another user of the
 * device.
 */
const PAUSES = { base: 60_000, cap: 600_000 };

/** One minute in all: on a slow link it takes a while until the alarm is on again. */
const ALARM_LOOKS = 120;
const ALARM_LOOK_MS = 500;

const logger = createLogger('[警报恢复]');

export interface VisitServices {
  /** Where the extensions note which alarms still have to be switched on again. */
  storage(): KeyValueStorage;
  extensions: { readonly exts: readonly Ext[] };
  devices: Pick<KnownDevices, 'allDevices' | 'listBoundDevices'>;
  /** Whether the app reconnects this device by itself anyway. */
  isReconnected(ext: Ext): boolean;
  /** Connects the device in the background, for as long as `stay` takes. Its extension switches the alarm on by itself. */
  visit(device: DeviceItem, stay: (ext: Ext) => Promise<void>): Promise<void>;
}

/** Waits a minute at most. A device whose alarm is still off then is visited again later. */
export async function whileAlarmIsOff(isOff: () => boolean): Promise<void> {
  for (let left = ALARM_LOOKS; left > 0 && isOff(); left--) await sleep(ALARM_LOOK_MS);
}

/**
 * A calibration switches the machine's alarm off. If the link is lost then, or the app closed, and the user doesn't turn to
 * the machine again, it is connected just to switch the alarm on.
 */
export class AlarmVisits {
  /** By serial number. */
  private readonly visits = new Map<string, { count: number; next: number }>();

  constructor(private readonly services: VisitServices) {}

  begin(): void {
    this.look();
    setInterval(() => this.look(), LOOK_MS);
  }

  /** Whether the device's alarm still has to be switched on again. */
  isAlarmOff({ deviceInfo }: Ext): boolean {
    return this.owed.includes(deviceInfo.snCode ?? '');
  }

  private get owed(): string[] {
    return owedAlarms(this.services.storage());
  }

  private look(): void {
    for (const sn of this.owed) {
      const { next = 0 } = this.visits.get(sn) ?? {};
      if (performance.now() >= next && !this.isAttended(sn)) void this.visit(sn);
    }
  }

  private isAttended(sn: string): boolean {
    const { extensions, isReconnected } = this.services;
    return extensions.exts.some(
      (ext) => ext.deviceInfo.snCode === sn && (ext.connected || isReconnected(ext)),
    );
  }

  private async visit(sn: string): Promise<void> {
    const count = (this.visits.get(sn)?.count ?? 0) + 1;
    // Set before the visit, so that a visit that never ends can't block the next one for good.
    this.visits.set(sn, { count, next: performance.now() + PAUSES.cap });
    try {
      const device = await this.find(sn);
      if (!device || this.isAttended(sn)) return;
      logger.log('the alarm is still off', sn);
      await this.services.visit(device, (ext) =>
        whileAlarmIsOff(() => ext.isVisited === true && ext.connected && this.isAlarmOff(ext)),
      );
    } catch (error) {
      logger.error('the alarm stays off', sn, failureRecord(error));
    } finally {
      if (this.owed.includes(sn))
        this.visits.set(sn, { count, next: performance.now() + backoff(count, PAUSES) });
      else this.visits.delete(sn);
    }
  }

  /** Asks for the account's machines if need be: they are not listed before the user has opened a list. */
  private async find(sn: string): Promise<DeviceItem | undefined> {
    const { devices } = this.services;
    if (!findDevice(devices.allDevices, { sn })) await devices.listBoundDevices();
    return findDevice(devices.allDevices, { sn });
  }
}
