import { watch } from 'vue';
import { singleFlight } from '@/common/timing';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { isNotTaken } from '@/ext-framework/core/errors/order-failures';
import { warnNotStopped } from '@/ext-framework/core/messages/native-warning';
import { ReportWait } from '@/ext-framework/core/reports/report-wait';
import type { MachineRun } from '@/ext-framework/core/runs/machine-run';
import { StoppableOrders } from '@/ext-framework/core/runs/stoppable-orders';
import { tellUntilNextOrder } from '@/ext-framework/core/runs/tell-until-answered';
import { answerByEveryRoad } from '@/ext-framework/processing/delivery/roads';
import { busyStatesOf, type CleaningState } from '../film-info';
import type { FilmPrinter } from '../film-printer';
import { attempt } from './attempt';
import { lateWork } from './drive';

const START_MS = 2000;
const EXTRACTION_SECONDS = 20;
/** The busy state that the printer reports while it draws ink. */
const PUMPING = 'BUSY_INK_EXTRACTION';

/** Used until the user has chosen something: both heads, and the normal strength. */
const choiceDefaults = { cleaningHead: 2, cleaningIntensity: 0 };

interface CleaningResult {
  success: boolean;
  /** The text that the user sees. */
  reason?: string;
  code?: 'DEVICE_BUSY' | 'API_ERROR';
}

/** Cleans the heads of a film printer and draws ink into them. */
export class HeadCare {
  private extractionTimer?: ReturnType<typeof setTimeout>;
  private readonly extraction: StoppableOrders;
  /** The printer reports the end of a cancelled extraction like any other, so this tells them apart. */
  isExtractionCancelled = false;

  constructor(private readonly ext: FilmPrinter) {
    this.extraction = new StoppableOrders(lateWork(ext, PUMPING));
  }

  /** Shows on the pages what was chosen for the last cleaning. */
  showLastChoice(): void {
    const { storage } = this.ext;
    for (const [key, fallback] of Object.entries(choiceDefaults)) {
      this.ext.updateReactiveData(key, Number(storage.get(key, fallback)) || 0);
    }
  }

  /** Answers once the printer has begun. */
  async clean({ action, head }: { action?: string; head?: number }): Promise<CleaningResult> {
    const { ext } = this;
    if (ext.isDeviceDisconnected()) raiseCommonError(CommonError.DISCONNECTED);
    const tip = ext.getBusyTipsForAction('clean') || (ext.isDeviceStartup && 'device.pv210.occupied');
    if (tip) return { success: false, reason: ext.formatMsg(tip), code: 'DEVICE_BUSY' };
    ext.calibration.calibCleanNum = 0;
    const value = action === 'powerful' ? 1 : 0;
    const begin = async ({ turn }: MachineRun) => {
      await ext.wake();
      if (turn?.hasSlept) throw new Error('the phone was asleep');
      const data = { action: 'clean', value, head, source: 'manualClean' };
      const { cleaningState } = ext.deviceInfo;
      // If only the answer is late, the printer's report tells that it cleans.
      await ext.apis!.workHead({ data }).catch((error) => {
        if (isNotTaken(error)) throw error;
      });
      const isCleaning = await this.waitForStart(START_MS, cleaningState);
      if (!isCleaning) throw new Error('no CLEAN_START reported within timeout');
    };
    // Until the printer reports the cleaning, nothing else shows that one is on its way.
    const hasBegun = await attempt(ext, 'cleanPrintHead', () =>
      ext.runs.during('cleaning', begin, { does: 'care', waits: true }),
    );
    return hasBegun ? { success: true } : { success: false, code: 'API_ERROR' };
  }

  /**
   * Also notices a cleaning that is over by the time the phone wakes up. `before` is the state before the order, as the end
   * of an earlier cleaning may not have been reported.
   */
  waitForStart(ms: number, before?: CleaningState): Promise<boolean> {
    const wait = new ReportWait<boolean>({ limit: ms, atLimit: () => false, condition: Boolean });
    const isCleaning = () => {
      const { cleaningState } = this.ext.deviceInfo;
      return cleaningState !== before && cleaningState?.status === 'cleaning';
    };
    wait.onOver(watch(isCleaning, wait.take, { immediate: true, flush: 'sync' }));
    return wait.outcome;
  }

  /** The printer reports the end, but old firmware doesn't, hence the timer. A double tap draws ink only once. */
  readonly extractInk = singleFlight(async (): Promise<void> => {
    const { ext } = this;
    ext.calibration.calibCleanNum = 0;
    if (!ext.isDeviceAvailable({ action: 'inkExtraction' })) return;
    const end = () => {
      ext.updateDeviceInfo({ inkStatus: 'idle' });
    };
    clearTimeout(this.extractionTimer);
    this.isExtractionCancelled = false;
    ext.updateDeviceInfo({ inkStatus: 'extracting' });
    this.extractionTimer = setTimeout(end, EXTRACTION_SECONDS * 1000);
    const data = { action: 'pumpInkForSecond', cleanAfterPump: true, second: EXTRACTION_SECONDS };
    try {
      await this.extraction.send(() => ext.apis!.inkExtraction({ data }));
    } catch (error) {
      ext.logError('inkExtraction', error);
      // Without an answer the printer may still draw ink, which the page has to show.
      if (!isNotTaken(error) && busyStatesOf(ext.deviceInfo).includes(PUMPING)) return;
      clearTimeout(this.extractionTimer);
      end();
    }
  });
  /** The printer reports the end, so the state is not changed here. */
  async cancelExtraction(): Promise<void> {
    const { ext } = this;
    this.isExtractionCancelled = true;
    const data = { action: 'stop' };
    const tell = () => answerByEveryRoad(ext, 'inkExtraction', { data });
    const stop = () => tellUntilNextOrder(ext, tell);
    const isStopped = await attempt(ext, 'inkExtraction', () => this.extraction.cancel(stop));
    if (!isStopped && ext.deviceInfo.inkStatus !== 'idle') warnNotStopped(ext);
  }
}
