import { watch } from 'vue';
import { type SleepWatch, watchForSleep } from '@/common/sleep-watch';
import { isAsleep } from '../checks/sleeping';
import { UvDeviceState } from '../model/device-states';
import type { UvPrinter } from '../uv-printer';

/** What the sensor has measured of what lies under it. In mm. */
export interface LiftHeightData {
  is_detect: boolean;
  mode: number;
  sta: number;
  /** The top of the object. */
  z_coord: number;
  y_position: number;
  /** How many places of the plate were measured. */
  heightMeasureChoice?: number;
}

const isOther = (now: unknown, before: unknown) => before !== undefined && now !== before;

/**
 * The height of what lies in the printer. It is forgotten as soon as something else may lie there: with an open lid, another
 * plate, a lost LAN or a sleep of the phone, which would hide either of these; for another print mode; when somebody else
 * prints; and when the printer falls asleep, so that it need not be asked for its doors.
 */
export class MeasuredHeight {
  private data?: LiftHeightData;
  private sleep?: SleepWatch;
  /** The sensor's picture is being saved. */
  isPictureOnItsWay = false;

  constructor(
    private readonly ext: Pick<UvPrinter, 'deviceInfo' | 'currentModeData' | 'inMeasureSession' | 'runs'>,
  ) {
    const forgetWhen = <T>(read: () => T, isOver: (now: T, before: T) => boolean) =>
      watch(read, (now, before) => isOver(now, before as T) && this.forget(), { flush: 'sync' });
    // A session of the app ends when the lid is opened, and then forgets by itself what it has measured.
    forgetWhen(
      () => ext.deviceInfo.lid === true,
      (now) => now && !ext.inMeasureSession,
    );
    forgetWhen(
      () => ext.deviceInfo.pallet,
      (now, before) => isOther(now, before) && !ext.inMeasureSession,
    );
    forgetWhen(
      () => ext.deviceInfo.localConnected,
      (now) => now === false,
    );
    // Without an open project, the height was measured for a flat print.
    forgetWhen(() => ext.currentModeData.mode || 'UV_PRINT', isOther);
    forgetWhen(
      () => ext.deviceInfo.currentDeviceMode === UvDeviceState.WORK_PLAY || isAsleep(ext),
      (now) => now && this.isOver,
    );
  }

  get known(): LiftHeightData | undefined {
    this.sleep?.check();
    return this.data;
  }
  set known(data: LiftHeightData | undefined) {
    this.sleep?.end();
    this.data = data;
    // After a sleep of the phone, a lost link shows only later.
    this.sleep = data && watchForSleep(() => this.isOver && this.forget());
  }

  /** A run that still uses the height learns by itself what ends it, and a roll stays in place. */
  private get isOver(): boolean {
    const { runs, currentModeData } = this.ext;
    return !runs.isUnderWay() && currentModeData.mode !== 'ROLL_MATERIAL';
  }

  forget(): void {
    this.known = undefined;
  }
}
