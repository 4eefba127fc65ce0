import { sleep } from '@/common/timing';
import type { KitMeasure } from '@/ext-framework/contract/camera-kit';
import { writeSettings } from '@/ext-framework/core/base/write-settings';
import {
  CommonError,
  type CommonErrorEntry,
  isCommonError,
  raiseCommonError,
} from '@/ext-framework/core/checks/common-error';
import { isNotTaken, isRefusal } from '@/ext-framework/core/errors/order-failures';
import { doUntilEvents } from '@/ext-framework/core/reports/event-waiter';
import { type MachineRun, MOVE } from '@/ext-framework/core/runs/machine-run';
import { moveUnlessCancelled, withDeviceChecks } from '../checks/guard';
import { assertStillClosed, lidOpened, whenOpenedOrLost } from '../checks/lid-and-link';
import { stopped } from '../control/z-axis';
import { numberOf } from '../reports/report-fields';
import { seriesErrors } from '../series/errors';
import { BedPhotos } from './bed-photos';

const FOCUS_MS = 120_000;
const MOVE_MS = 60_000;
/** The phone's kit may go on moving the head after a stop. How often the head is stopped then, and how long that may take. */
const HOLDS = 60;
const HOLD_MS = 500;
const HOLD_ANSWER_MS = 3000;
const STOPPED = 'autoFocus stop';
export const FOCUS_FAILED = 'autoFocusFail';

/** The reports that interrupt a focus. */
const interruptions = [stopped, { name: 'AXIS_HOME_STARTED', isRejectEvent: true }] as const;

const focusChecks = withDeviceChecks('autoFocus');
const zeroChecks = withDeviceChecks('zCalibration');

/** The camera at the lid, which also measures how thick the material is. */
export class LaserCamera extends BedPhotos {
  /** Answers the thickness in mm, or nothing when the lid has been opened. */
  autoFocus(showsMessage = true): Promise<number | null> {
    const isStopped = this.ext.control.moves.watchCancel();
    return moveUnlessCancelled(focusChecks, this.ext, async () => {
      const { ext } = this;
      if (ext.deviceInfo.autoFocusLoading) raiseCommonError(seriesErrors.FOCUSING);
      const run = ext.runs.begin(MOVE, { second: 'beside', waits: true });
      ext.updateDeviceInfo({ autoFocusLoading: true });
      run.signal.addEventListener('abort', () => ext.control.leaveHead(run), { once: true });
      try {
        // The phone's kit may still be busy with the focus before, whose stops would be taken for this one's.
        await ext.control.whenMovable(run);
        if (isStopped()) throw new Error(STOPPED);
        await doUntilEvents(ext, () => this.whenFree(), interruptions);
        const thickness = await this.inTurn(() => this.measureThickness(run));
        ext.jobHeight.noteMeasured(thickness);
        ext.updateDeviceInfo({ thickness: Math.round(thickness * 10) / 10 });
        if (showsMessage) ext.control.tellMeasured('t7k_app.automatic_measurement_success');
        return thickness;
      } catch (error) {
        this.logger.error('autoFocus error', error);
        return this.explain(error);
      } finally {
        ext.destroyMessage('loading');
        await run.end().catch((error) => this.logger.error('autoFocus reset idle error', error));
        ext.updateDeviceInfo({ autoFocusLoading: false });
      }
    });
  }

  private async measureThickness(run: MachineRun): Promise<number> {
    assertStillClosed(this.ext);
    const noteBrokenOff = this.ext.jobHeight.watchFocus();
    try {
      // A stop may arrive before the focus has begun. The machine may home its head for the new mode, which is no
      // interruption.
      await doUntilEvents(this.ext, () => this.prepareFocus(run), [stopped]);
      assertStillClosed(this.ext);
      return await (this.ext.useNewProtocol ? this.focusByMachine() : this.focusByPhotos(run));
    } catch (error) {
      if (!isRefusal(error)) noteBrokenOff();
      throw error;
    }
  }

  private async prepareFocus(run: MachineRun): Promise<void> {
    const { subType, apis, useNewProtocol, deviceInfo } = this.ext;
    if (subType === '001') {
      await apis!.setUserConfigs!({ data: { kv: { halfAutoFocus: false } } }).catch((error) =>
        this.logger.error('halfAutoFocus', error),
      );
    }
    await run.borrow(this.states.focusMode, 'P_AUTOFOCUS');
    const value = Number(deviceInfo.irLightFocusBrightness ?? Number.NaN);
    if (useNewProtocol && Number.isFinite(value)) await apis!.controlLed!({ data: { action: 'set', value } });
  }

  private async focusByMachine(): Promise<number> {
    const { ext } = this;
    const finished = { name: 'FOCUS_FINISHED', timeout: FOCUS_MS } as const;
    const start = () => ext.control.moves.send(() => ext.apis!.startAutoFocus!());
    try {
      await doUntilEvents(ext, start, [finished, ...interruptions]);
    } catch (error) {
      // Without an answer or a report, the head may be moving all the same.
      if (!isNotTaken(error) && !ext.control.mayMoveForOthers) await ext.control.leaveHead();
      throw error;
    }
    const currentZ = await this.readFocusedZ();
    this.logger.info('autoFocusNew currentZ', currentZ);
    return Math.max(0, currentZ - ext.config.PLANE_LOW_LIMIT);
  }

  /** With old machines the phone measures by photos, and moves the head only if nobody has interrupted it. */
  private async focusByPhotos(run: MachineRun): Promise<number> {
    const { control, config } = this.ext;
    let target = 0;
    const measure = async () => {
      await this.approach(run);
      const offset = await this.preciseFocus(false);
      this.assertFocusing();
      target = (await this.readFocusedZ()) + offset - config.PLANE_LOW_LIMIT;
    };
    await doUntilEvents(this.ext, measure, interruptions);
    this.logger.info('doAutoFocus controlZ', target);
    await doUntilEvents(this.ext, () => control.controlZ(target, MOVE_MS, run), interruptions);
    return Math.max(0, target);
  }

  /** The phone's kit moves the head near the material. It hears of no stop, so its moves are stopped until it gives up. */
  private async approach(within: MachineRun): Promise<void> {
    const { ext } = this;
    const run = ext.runs.begin(MOVE, { second: 'beside', within });
    // Not every phone has such a kit, and the call itself would throw.
    const led = Promise.resolve().then(() => this.coarseFocus());
    const isOver = led.then(
      () => true,
      () => true,
    );
    try {
      await doUntilEvents(ext, () => led, [stopped]);
    } catch (error) {
      for (let left = HOLDS; left > 0 && ext.connected; left--) {
        if (await Promise.race([isOver, sleep(HOLD_MS)])) break;
        // The head also moves for a job that was begun at the machine, which must go on.
        if (!ext.isInProcessing) await this.holdHead();
      }
      throw error;
    } finally {
      await run.end();
    }
    // After a stop the measuring light must not be switched on, as it would burn.
    this.assertFocusing();
  }

  private async holdHead(): Promise<void> {
    const request = { data: { action: 'stop' }, timeout: HOLD_ANSWER_MS };
    await this.ext.apis!.focusControl!(request).catch((error) =>
      this.logger.error('the kit leads the head on', error),
    );
  }

  /** Fails when the machine doesn't tell its height: 0 would pass for a head below the bed, which is then sent too low. */
  private async readFocusedZ(): Promise<number> {
    let z = 0;
    const read = async () => {
      z = await this.ext.control.getZ();
    };
    await doUntilEvents(this.ext, read, [stopped]);
    if (!z) throw new Error(FOCUS_FAILED);
    return z;
  }

  private explain(error: unknown): null {
    const { code, message, data } = (error ?? {}) as {
      code?: unknown;
      message?: unknown;
      data?: { info?: unknown };
    };
    const reason = code === 'FOCUS_STOPED' ? data?.info : undefined;
    if ((reason === 'Gap' || code === lidOpened.code) && this.ext.subType === '001') {
      this.ext.showGapModal(true);
      return null;
    }
    const isStopped = reason === 'Button' || message === STOPPED;
    return raiseCommonError(isStopped ? seriesErrors.FOCUS_INTERRUPT : seriesErrors.FOCUS_FAIL);
  }

  /** Brings the head near the material. */
  coarseFocus(): Promise<unknown> {
    const urlIp = this.ext.deviceInfo.connectIdentity ?? '';
    this.logger.info('coarseFocus urlIp==>', urlIp);
    return this.ext.zqm.lr320CoincideMeasure({ urlIp });
  }

  /** How far the material lies from the focus, in mm. */
  async preciseFocus(isCalibrating = false): Promise<number> {
    if (!isCalibrating) this.assertFocusing();
    const height = await this.measureInTheDark();
    if (!isCalibrating) this.assertFocusing();
    if (height === undefined) throw new Error(FOCUS_FAILED);
    const { config, deviceInfo } = this.ext;
    const isRelative = config.supportThicknessCalibration && !isCalibrating;
    return isRelative ? height - (deviceInfo.globalOffsetZ ?? 0) : height;
  }

  private assertFocusing(): void {
    if (!this.ext.deviceInfo.autoFocusLoading) throw new Error(STOPPED);
  }

  private measureInTheDark(): Promise<number | undefined> {
    const photo = { ...this.ext.config.PHOTO_RATIO_NORMAL, timeOut: 30_000 };
    const read = () =>
      this.ext.zqm.lr320Measure({
        measurePath: this.fileOf('measurePath'),
        irJsonPata: this.fileOf('irJsonPata'),
        floatGX: 110,
        floatGY: 110,
      });
    return this.withView('spot', () => this.measure(photo, read));
  }

  /** Undefined when the camera, the files or the kit fail. */
  protected async measure(
    photo: Parameters<LaserCamera['takeGlobalPhoto']>[0],
    read: () => Promise<KitMeasure>,
  ): Promise<number | undefined> {
    try {
      const image = await this.takeGlobalPhoto(photo);
      await this.keepPhoto(this.fileOf('measurePath'), image);
      const { code, data } = await read();
      this.logger.info('measureZ ==>', code, data);
      // When the kit has seen no spot it may answer without a number, which would pass for the height of the bed.
      return code === 0 ? numberOf(data?.measure_z) : undefined;
    } catch (error) {
      this.logger.error('preciseFocus', error);
      return undefined;
    }
  }

  // The zero from which the thickness counts.

  /** Measures the zero and tells the user how it went. */
  async zCalibration(): Promise<void> {
    const { ext } = this;
    const isStopped = ext.runs.watchCancel(MOVE);
    await moveUnlessCancelled(zeroChecks, ext, async () => {
      const text = 't7k_automeasuring';
      ext.showMessage({ key: 'loading', type: 'loading', contentI18nKey: text, options: { duration: 0 } });
      try {
        await this.zCalibrationCore();
        ext.message.success('t7k_mesurement_calibration_complete');
      } catch (error) {
        this.logger.error('zCalibration error', error);
        if (!isStopped()) ext.message.error('t7k_measurement_calibration_failed');
      } finally {
        ext.destroyMessage('loading');
      }
    });
  }

  zCalibrationForBridge(): Promise<number> {
    return moveUnlessCancelled(zeroChecks, this.ext, async () => {
      try {
        return await this.zCalibrationCore();
      } catch (error) {
        this.logger.error('zCalibration(bridge) error', error);
        if (isCommonError(error)) throw error;
        return raiseCommonError(seriesErrors.FOCUS_FAIL);
      }
    });
  }

  async zCalibrationCore(): Promise<number> {
    const { ext } = this;
    if (ext.deviceInfo.autoFocusLoading) raiseCommonError(seriesErrors.FOCUSING);
    ext.updateDeviceInfo({ autoFocusLoading: true });
    try {
      return await ext.runs.move((run) => this.storeZero(run));
    } finally {
      ext.updateDeviceInfo({ autoFocusLoading: false });
    }
  }

  private async storeZero(run: MachineRun): Promise<number> {
    const { ext } = this;
    const { signal } = run;
    assertStillClosed(ext);
    // The camera moves with the lid, and all later jobs rely on what it sees. So an opened lid ends the calibration.
    const endOpened = ({ code, msg }: CommonErrorEntry) => run.cancel({ code, message: msg });
    const endWatch = ext.subType === '001' ? whenOpenedOrLost(ext, endOpened) : undefined;
    try {
      await ext.control.whenMovable(run);
      signal.throwIfAborted();
      const globalOffsetZ = await this.inTurn(() => this.preciseFocus(true));
      signal.throwIfAborted();
      // While the photo was taken, the head may have been working on a job of another phone.
      if (ext.isHeadAtJob) raiseCommonError(CommonError.BUSY);
      await writeSettings(ext, { globalOffsetZ });
      const { width, height } = ext.config.processingArea.base;
      await ext.control.setBlueLightPosition({ x: width / 2, y: height / 2 }, signal);
      ext.updateDeviceInfo({ autoFocusSuccess: true });
      return globalOffsetZ;
    } finally {
      endWatch?.();
    }
  }
}
