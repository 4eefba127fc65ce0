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
/** A user who cancels has to be told soon when the printer can't be reached. The cancel is repeated later. */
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

/** The phone's orders to the printer. The printer answers an order at once, and reports its result later. */
export class CalibrationRequests {
  readonly late = new LateWork(() => this.ext.deviceInfo.curStatus === FilmDeviceStatus.P_CALIBRATIPON, {
    countOrders: () => this.ext.turns.count,
    hasSteps: true,
  });
  private readonly orders = new StoppableOrders(this.late);

  constructor(
    private readonly ext: CalibratedPrinter,
    /** The path of the file with the printer's calibration, which print jobs use. */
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

  /** Keeps the old file when the printer's calibration can't be read. */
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

  /** Tells the printer that the run is over, as it would go on otherwise. Answers whether it has confirmed. */
  async stop(result: CalibOutcome, isNewer: () => boolean): Promise<boolean> {
    const { ext, orders } = this;
    // Only a link that breaks during the cancel needs the warning. If it was lost before, that has ended the run, and the
    // user is told so.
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
        // The printer may have answered the cancel and still go on.
        const isOn = async () => (await calibrationMode(ext).current!()) === true && !isNewer();
        if (result === 'failed')
          await assertLeftOff(async () => ((await isOn().catch(() => false)) ? 'ignored' : 'obeyed'), tell);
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
