import type { Logger } from '@/common/log';
import type { FilmPrinter } from '../film-printer';
import { endKitWorks, isKitAtOthers } from '../rip-files/kit-works';
import { toMachineState } from './device-status';
import type { FilmTaskRecord } from './film-task';

/** The print that pages and native screens see; an empty record before the first one. */
export const shownPrintOf = ({ reactiveData }: Pick<FilmPrinter, 'reactiveData'>) =>
  (reactiveData.processingTaskDetail ?? {}) as Partial<FilmTaskRecord>;

/**
 * The stage of a print is written here alone. The machine's state follows it, and with that `ext.job`, the pushes, the
 * minimised jobs and the page's controller.
 */
export class ShownPrint {
  private lastTold = '';

  constructor(
    private readonly ext: FilmPrinter,
    private readonly logger: Logger,
  ) {}

  /** As the printer tells it. What it repeats does not undo what one of its notices has said since. */
  take(task: FilmTaskRecord): void {
    const { id, currentStatus = '' } = task;
    const shown = shownPrintOf(this.ext);
    const told = `${id} ${currentStatus}`;
    const isRepeated = told === this.lastTold && shown.id === id;
    this.lastTold = told;
    this.write(isRepeated ? { ...task, currentStatus: shown.currentStatus } : task);
  }

  /** For the print that is shown; that of any other is in the list. */
  setStage(id: string, currentStatus: string): void {
    const shown = shownPrintOf(this.ext);
    this.logger.info('[PV-FLOW] taskStatus', id, shown.currentStatus, '→', currentStatus);
    if (shown.id === id) this.write({ ...shown, id, currentStatus });
  }

  /** Nobody tells what has become of it. */
  clear(): void {
    this.setMachineState('IDLE');
    this.ext.updateReactiveData('processingTaskDetail', {});
  }

  private write(task: FilmTaskRecord): void {
    this.ext.updateReactiveData('processingTaskDetail', task);
    if (task.currentStatus) this.setMachineState(task.currentStatus);
  }

  setMachineState(stage: string): void {
    const { ext } = this;
    const currentStatus = toMachineState(stage);
    const isKnown = ext.deviceInfo.currentStatus === currentStatus;
    // After a command without an answer it is news that the printer is still at it.
    if (isKnown && !ext.job?.isMachineSilent.value) return;
    if (stage === 'CANCEL_PROCESS' && !isKnown && !isKitAtOthers(shownPrintOf(ext).id)) {
      void endKitWorks(ext);
    }
    ext.updateDeviceInfo({ currentStatus });
  }
}
