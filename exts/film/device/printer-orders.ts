import type { ApiOperation } from '@/ext-framework/contract/device-api';
import { askUser } from '@/ext-framework/core/checks/ask-user';
import { createWaker } from '../../printer-core/wake';
import type { FilmInfo } from '../film-info';
import { FilmDeviceStatus } from '../tables/device-status';
import { HeadCare } from './head-care';
import { PrinterChecks } from './printer-checks';

/** Where the carriage's way ends, in the printer's own units. */
const LAST_POSITION = 600;
/** How fast the roaster moves its powder; the second kind runs backwards. */
const POWDER_SPEED = { loop: 380, other: -20 };

/** What pages can tell a film printer to do, beside printing. */
export abstract class PrinterOrders extends PrinterChecks {
  readonly headCare = new HeadCare(this);
  /** Answers whether the printer is awake in the end. */
  readonly wake = createWaker({
    isAsleep: () => this.deviceInfo.curStatus === FilmDeviceStatus.P_SLEEP,
    requestWakeup: () => this.apis!.deviceWakeup(),
    logger: this.createLogger('[wake]'),
  });

  /** Answers whether the printer has taken the order. */
  protected async attempt(name: string, order: () => Promise<unknown>): Promise<boolean> {
    try {
      await order();
      return true;
    } catch (error) {
      this.logError(name, error);
      return false;
    }
  }

  /** What pages show changes once the printer has taken it. */
  private async set(fields: FilmInfo, send: ApiOperation, data: object): Promise<void> {
    await send({ data });
    this.updateDeviceInfo(fields);
  }

  async toggoleSleepOrWake(status: 'P_IDLE' | 'P_SLEEP'): Promise<void> {
    if (status === 'P_IDLE') {
      await this.attempt('deviceWakeup', () => this.apis!.deviceWakeup());
      return;
    }
    if (!this.isDeviceAvailable({ action: 'standby' })) return;
    const answer = await askUser(this, {
      title: 'common.dialog.tips',
      message: 'device.pv210.device_put_standby',
      confirm: 'device.common.confirm',
      cancel: 'device.common.cancel',
    });
    if (answer === 'confirm') await this.attempt('deviceSleep', () => this.apis!.deviceSleep());
  }

  // Its heads.

  cleanPrintHead(cleaning: { action?: string; head?: number }) {
    return this.headCare.clean(cleaning);
  }
  waitForCleaningStarted(ms: number): Promise<boolean> {
    return this.headCare.waitForStart(ms);
  }
  inkExtraction(): Promise<void> {
    return this.headCare.extractInk();
  }
  async cancelInkExtraction(): Promise<void> {
    await this.attempt('inkExtraction', () => this.apis!.inkExtraction({ data: { action: 'stop' } }));
  }

  /** The ink stack has to leave the heads before they can move. */
  lowerInkSta(): Promise<boolean> {
    return this.attempt('inksta_open', () => this.apis!.workHead({ data: { action: 'inksta_open' } }));
  }
  async movePrintHead(axis: string, dir: number): Promise<void> {
    if (await this.lowerInkSta()) await this.motionAlwaysGo(axis, dir);
  }
  async resetHead(): Promise<void> {
    if (!this.isDeviceAvailable({ action: 'resetPrintHead' })) return;
    await this.attempt('workHead to home', () => this.apis!.workHead({ data: { action: 'home' } }));
  }
  /** Says so when there is no way left. */
  async computeHeadPostion(isToEnd: boolean): Promise<boolean> {
    const { X } = await this.apis!.getHeadPosition<{ X: number }>();
    const canMove = isToEnd ? X < LAST_POSITION : X > 0;
    if (!canMove) this.showToast('warning', 'device.pv210.reached_maximum_distance');
    return canMove;
  }

  // Motion goes on until it is stopped.

  motionAlwaysGo(axis: string, dir: number): Promise<unknown> {
    return this.apis!.motionAlwaysGo({ data: { axis, dir } });
  }
  motionStop(): Promise<unknown> {
    this.deviceInfo.deviceBusy = false;
    return this.apis!.motionStop({ data: { axis: 'all' } });
  }

  // Film, knife and roaster.

  async knifeReset(): Promise<void> {
    if (!this.isDeviceAvailable({ action: 'cutting' })) return;
    // The printer's notice may come before its answer.
    this.isCuttingFlag = true;
    const isTaken = await this.attempt('peripheralKnife', () => this.apis!.processingKnifeReset());
    if (!isTaken) this.isCuttingFlag = false;
  }
  async papelDetection(): Promise<void> {
    if (!this.isDeviceAvailable({ action: 'deviceSelfCheck' })) return;
    const data = { action: 'start', type: 'filmMoveTest' };
    this.isMovePapelFlag = await this.attempt('filmMoveTest', () => this.apis!.paperDetection({ data }));
  }
  switchCuttingEnable(autoKnifeCut: boolean): Promise<void> {
    return this.setDeviceConfig({ autoKnifeCut });
  }
  roasterFeedPapel(value: number): Promise<unknown> {
    return this.apis!.motionAlwaysGo({ data: { axis: 'film', dir: 1, value } });
  }
  roasterStopMotion(): Promise<unknown> {
    return this.roasterFeedPapel(0);
  }
  powderLoop(action: string, type: string): Promise<unknown> {
    const speed = type === 'loop' ? POWDER_SPEED.loop : POWDER_SPEED.other;
    const value = action === 'start' ? speed : 0;
    return this.apis!.powderLoop({ data: { action: 'set_speed', type, value } });
  }
  setHeaterTemp(heaterTempConf: number | string): Promise<void> {
    const data = { action: 'setTemp', value: Number(heaterTempConf) };
    return this.set({ heaterTempConf }, this.apis!.setRoaster, data);
  }

  // Light and sound.

  setFillLight(filllight: number | string): Promise<void> {
    const data = { action: 'set_bri', id: 'camera', value: Number(filllight) };
    return this.set({ filllight }, this.apis!.setFillLight, data);
  }
  setSpeaker(speakerVolume: number | string): Promise<void> {
    const data = { mode: 'audio', action: 'set_volume', val: Number(speakerVolume) };
    return this.set({ speakerVolume }, this.apis!.setSpeaker, data);
  }
}
