import { failureText } from '@/common/failure-text';
import type { Logger } from '@/common/log';
import { AsyncQueue } from '@/common/queue';
import { TransferReports } from '../../printer-core/rip-transfer';
import type { FilmPrinter } from '../film-printer';
import { assertPrintable } from './print-checks';
import { CANCELLED_START, type RipStartResult, startRip } from './rip-start';

/** Null for a job that has failed. `onFailure` tells the reason. */
type Sending = Promise<RipStartResult | null>;

interface Hooks {
  /** Is given every job that is being sent, and returns it. */
  noteSent(sending: Sending): Sending;
  onPercent(percent: number): void;
  onFailure(reason: string): void;
}

interface SendOptions {
  /** Prints the last job again. */
  reuseExistingZip: boolean;
}

/** Orders for prints whose data the printer makes itself: from the design to the printer's task. */
export class PrintOrders {
  readonly reports: TransferReports;
  /** All jobs are prepared and packed in the same folder, so they take turns. */
  private readonly staging = new AsyncQueue();
  /** Jobs that are being prepared or sent. */
  private underWay = 0;
  /** Counts the designs that were prepared, to tell a new print from a second tap. */
  private preparations = 0;
  /** The print that is being sent. A second tap gets its result, instead of printing it twice or reporting a failure. */
  private sending?: { wish: string; signal: AbortSignal; result: Sending };

  constructor(
    private readonly ext: FilmPrinter,
    private readonly logger: Logger,
    private readonly hooks: Hooks,
  ) {
    this.reports = new TransferReports(logger, (percent) => hooks.onPercent(percent));
  }

  get isUnderWay(): boolean {
    return this.underWay > 0;
  }

  /** From here on a cancel also withdraws this job. */
  async order<T>(work: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const signal = this.ext.orders.begin('job');
    this.ext.taskController.unlisted.replaceLost();
    this.underWay++;
    try {
      return await work(signal);
    } finally {
      this.underWay--;
    }
  }

  /** Fails when the design gives nothing to print, so that the one before isn't printed instead. */
  async prepare(vyxPath: string, canvasId: string, displayIds: readonly string[]): Promise<void> {
    const { ext } = this;
    const logger = ext.createLogger(`[${ext.id}-generateGcodeFromVyx调试]`);
    logger.log('入口', vyxPath, canvasId, displayIds);
    this.preparations++;
    try {
      await this.order((signal) =>
        this.staging.pushAsync(async () => {
          ext.vyxFilePath = vyxPath;
          ext.canvasId = canvasId;
          const request = { isWalkBorder: false, signal, ...(displayIds.length > 0 && { displayIds }) };
          // The job may have waited for minutes until another design was ready.
          if (!signal.aborted) await ext.parseData(request);
          if (signal.aborted) await ext.processUtils.folder.discard();
          signal.throwIfAborted();
        }),
      );
    } catch (error) {
      logger.error('失败', failureText(error));
      throw error;
    }
    logger.log('完成 parseData');
  }

  async send({ reuseExistingZip }: SendOptions): Sending {
    const { sending, preparations } = this;
    const wish = `${preparations} ${reuseExistingZip}`;
    if (sending?.wish === wish && !sending.signal.aborted) return sending.result;
    return this.order((signal) => {
      const result = this.hooks.noteSent(this.checkAndStart(signal, { reuseExistingZip }));
      const sent = { wish, signal, result };
      this.sending = sent;
      return result.finally(() => {
        if (this.sending === sent) this.sending = undefined;
      });
    });
  }

  private async checkAndStart(signal: AbortSignal, options: SendOptions): Sending {
    const { ext, logger, reports } = this;
    const checked = assertPrintable(ext, logger, { isAgain: options.reuseExistingZip });
    // Takes its turn in the queue at once: while the printer wakes up, the user may prepare the next design.
    const started = this.staging.pushAsync(async () => {
      const material = await checked;
      if (signal.aborted) return CANCELLED_START;
      void ext.accessories?.purifier.autoGear.autoPurifierGearOnProcessStart();
      return this.start({ ...options, material, signal, reports, logger });
    });
    const [, result] = await Promise.all([checked, started]);
    return result;
  }

  private async start(job: Parameters<typeof startRip>[1]): Sending {
    const { signal, logger, reports } = job;
    try {
      return await startRip(this.ext, job);
    } catch (error) {
      if (signal.aborted) {
        logger.log('传输被取消（abort），不创建任务');
        return CANCELLED_START;
      }
      logger.warn('失败: ', error);
      reports.report('failure', 0);
      this.hooks.onFailure(failureText(error));
      return null;
    }
  }
}
