import { failureRecord } from '@/common/failure-text';
import type { Logger } from '@/common/log';
import { failToStop, isHeadAtWork } from '../motion/stop-by-mode';
import type { PrintingPrinter } from '../queue/printing-parts';

/** Ends what the checks before a print have the printer do, such as measuring what lies on the plate. */
export class CheckHalt {
  private running?: Promise<void>;
  private isOpen = false;

  constructor(
    private readonly ext: PrintingPrinter,
    private readonly logger: Logger,
  ) {}

  /** To be called as soon as the user has cancelled the print. */
  begin(): void {
    if (this.running) return;
    this.isOpen = isHeadAtWork(this.ext) || this.ext.runs.isUnderWay();
    if (!this.isOpen) return;
    this.running = this.send().finally(() => {
      this.running = undefined;
    });
    this.running.catch((error) => this.logger.error('cancel of the checks', failureRecord(error)));
  }

  /** Fails unless the printer has confirmed the stop. Each further call sends the stop again. */
  async settle(): Promise<void> {
    if (this.isOpen) this.begin();
    await this.running;
  }

  private async send(): Promise<void> {
    const { ext } = this;
    const [, moved] = await Promise.all([ext.cancelCisScan?.(), ext.deviceCtrlStopMove?.()]);
    if (moved?.success === false) failToStop(ext);
    this.isOpen = false;
  }
}
