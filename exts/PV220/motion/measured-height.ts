import { watch } from 'vue';
import { type SleepWatch, watchForSleep } from '@/common/sleep-watch';
import { isAsleep } from '../checks/sleeping';
import { UvDeviceState } from '../model/device-states';
import type { UvPrinter } from '../uv-printer';

/** What the sensor has found of what lies under it. In mm. */
export interface LiftHeightData {
  is_detect: boolean;
  mode: number;
  sta: number;
  /** The top of the object. */
  z_coord: number;
  y_position: number;
  /** How often a plate has been measured for it. */
  heightMeasureChoice?: number;
}

const isOther = (now: unknown, before: unknown) => before !== undefined && now !== before;

/**
 * The height of what lies in the printer. It is forgotten by itself as soon as something else may lie there: with an open
 * lid, another plate, a lost LAN or a sleep of the phone, in which nobody hears of either, for a print in another mode,
 * when somebody else prints on it, and when the printer falls asleep: then it need not be asked for its doors.
 */
export class MeasuredHeight {
  private data?: LiftHeightData;
  private sleep?: SleepWatch;
  /** What the sensor has seen is being saved. */
  isPictureOnItsWay = false;

  constructor(
    private readonly ext: Pick<UvPrinter, 'deviceInfo' | 'currentModeData' | 'inMeasureSession' | 'runs'>,
  ) {
    const forgetWhen = <T>(read: () => T, isOver: (now: T, before: T) => boolean) =>
      watch(read, (now, before) => isOver(now, before as T) && this.forget(), { flush: 'sync' });
    // A session of the app ends with an open lid, and forgets what it has measured itself.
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
    // Before a project is opened, what was measured lay flat on its plate.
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
    // That the link is lost shows only later.
    this.sleep = data && watchForSleep(() => this.isOver && this.forget());
  }

  /** Who still works with the height hears by himself of what ends it, and a roll stays. */
  private get isOver(): boolean {
    const { runs, currentModeData } = this.ext;
    return !runs.isUnderWay() && currentModeData.mode !== 'ROLL_MATERIAL';
  }

  forget(): void {
    this.known = undefined;
  }
}
