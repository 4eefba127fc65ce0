import { isFilled } from '@/common/records';
import { hasPassed, sleep } from '@/common/timing';
import { writeWhole } from '@/common/whole-file';
import { UnansweredError } from '@/ext-framework/core/errors/order-failures';
import { warnOnAllScreens } from '@/ext-framework/core/messages/native-warning';
import { LateWork } from '@/ext-framework/core/runs/late-work';
import { StoppableOrders } from '@/ext-framework/core/runs/stoppable-orders';
import { tellUntilAnswered } from '@/ext-framework/core/runs/tell-until-answered';
import { askByEveryRoad } from '@/ext-framework/processing/delivery/roads';
import { assertLeftOff } from '../../printer-core/left-off';
import { FilmDeviceStatus } from '../tables/device-status';
import type { CalibratedPrinter } from './calibrated-printer';
import { calibrationMode } from './calibration-mode';
import type { CalibOutcome, CleanSource } from './calibration-terms';

const STOP_ATTEMPTS = 3;
const STOP_PAUSE = 2000;
/** Who has cancelled it has to know soon that the printer hasn't heard. It is told again later. */
const STOP_MS = 8000;
const CALIB_FILE_UPDATE_DELAY = 1000;

export interface CalibrationPrint {
  calibAction: string;
  step?: number;
  count?: number;
  param?: unknown;
  /** The printer also photographs what it has printed. */
  capture?: boolean;
}

/** What the phone asks of the printer. It answers an order at once, and tells later what has come of it. */
export class CalibrationRequests {
  readonly late = new LateWork(() => this.ext.deviceInfo.curStatus === FilmDeviceStatus.P_CALIBRATIPON, {
    countOrders: () => this.ext.turns.count,
    hasSteps: true,
  });
  private readonly orders = new StoppableOrders(this.late);

  constructor(
    private readonly ext: CalibratedPrinter,
    /** The printer's calibration as the jobs use it. */
    private readonly file: () => string,
  ) {}

  /** Printers that don't know the call begin with the first order. */
  async announce(type: string): Promise<void> {
    this.ext.logInfo('[PV210Calib] startAutoCalibration 状态机启动，下发 startCalibration');
    try {
      await this.orders.send(() => this.ext.apis!.startCalibration!({ data: { type } }));
    } catch (error) {
      this.ext.logError('[PV210Calib] startCalibration error', error);
    }
  }

  async print({ calibAction, step, count, param, capture = true }: CalibrationPrint): Promise<void> {
    const data = { action: calibAction, version: 'V2', capture, count, step, param };
    await this.orders.send(() => this.ext.apis!.printCalibImage!({ data }));
  }

  async clean(value: number, head: number, source: CleanSource): Promise<void> {
    await this.orders.send(() =>
      this.ext.apis!.workHead!({ data: { action: 'clean', value, head, source } }),
    );
  }

  /** The printer's answer; nothing when it hasn't taken the values. */
  async store(action: string, value: unknown): Promise<{ answer: unknown } | undefined> {
    let stored: { answer: unknown } | undefined;
    try {
      stored = { answer: await this.ext.apis!.updateCalibData!({ data: { action, version: 'V2', value } }) };
    } catch (error) {
      this.ext.logError('calibration error', error);
    }
    setTimeout(() => void this.updateFile(), CALIB_FILE_UPDATE_DELAY);
    return stored;
  }

  /** What can't be read leaves the file as it is. */
  async updateFile(): Promise<void> {
    const { ext } = this;
    const file = this.file();
    const printerCali = (await ext.getDeviceConfig({ kv: 'printerCali' }))?.printerCali;
    if (!isFilled(printerCali)) return;
    const text = typeof printerCali === 'string' ? printerCali : JSON.stringify(printerCali);
    await writeWhole(ext.fileHelper, file, () => ext.fileHelper.write(file, text)).catch((error) =>
      ext.logError('updateCalibFile', error),
    );
  }

  /** The printer goes on until it has heard of the end. Answers whether it has. */
  async stop(result: CalibOutcome, isNewer: () => boolean): Promise<boolean> {
    const { ext, orders } = this;
    // A lost link that has ended the run is told as such. One that breaks under a cancel isn't.
    const { connected: wasConnected } = ext;
    if (result === 'success') this.late.noteEnd();
    try {
      await orders.stop(() => this.tellEnd(result, isNewer));
      return true;
    } catch {
      if (wasConnected && !isNewer()) warnOnAllScreens(ext, 't7k_app.calibration_not_stopped');
      return false;
    }
  }

  private async tellEnd(result: CalibOutcome, isNewer: () => boolean): Promise<void> {
    const { ext } = this;
    const start = Date.now();
    const tell = () => askByEveryRoad(ext, 'completePrintCalib', { data: { action: 'stop', result } });
    for (let attempt = 1; ; attempt++) {
      try {
        await tellUntilAnswered(tell, () => !isNewer());
        // It may have answered a cancel and go on all the same.
        const isOn = async () => !isNewer() && (await calibrationMode(ext).current!()) === true;
        if (result === 'failed')
          await assertLeftOff(async () => ((await isOn().catch(() => false)) ? 'ignored' : 'obeyed'));
        return;
      } catch (error) {
        ext.logError('completePrintCalib', error);
        const isEnough = attempt === STOP_ATTEMPTS || hasPassed(STOP_MS, start);
        if (error instanceof UnansweredError || isEnough) throw error;
        await sleep(STOP_PAUSE);
        if (!ext.connected || isNewer()) throw error;
      }
    }
  }
}
