import type { Logger } from '@/common/log';
import type { FilmPrinter } from '../film-printer';
import { endKitWorks, isKitAtOthers } from '../rip-files/kit-works';
import { toMachineState } from './device-status';
import type { FilmTaskRecord } from './film-task';

/** The print that pages and native screens show. An empty record before the first one. */
export const shownPrintOf = ({ reactiveData }: Pick<FilmPrinter, 'reactiveData'>) =>
  (reactiveData.processingTaskDetail ?? {}) as Partial<FilmTaskRecord>;

/**
 * Only this class changes the stage of the print that is shown. The machine's state follows, and with it `ext.job`, the
 * pushes, the minimised jobs and the controller of the page.
 */
export class ShownPrint {
  private lastTold = '';

  constructor(
    private readonly ext: FilmPrinter,
    private readonly logger: Logger,
  ) {}

  /** Takes a task from the printer's list. A list that repeats an old state doesn't undo what a notice has said since. */
  take(task: FilmTaskRecord): void {
    const { id, currentStatus = '' } = task;
    const shown = shownPrintOf(this.ext);
    const told = `${id} ${currentStatus}`;
    const isRepeated = told === this.lastTold && shown.id === id;
    this.lastTold = told;
    this.write(isRepeated ? { ...task, currentStatus: shown.currentStatus } : task);
  }

  /** Only for the print that is shown. The state of all others is in the list. */
  setStage(id: string, currentStatus: string): void {
    const shown = shownPrintOf(this.ext);
    this.logger.info('[PV-FLOW] taskStatus', id, shown.currentStatus, '→', currentStatus);
    if (shown.id === id) this.write({ ...shown, id, currentStatus });
  }

  /** For a print of which nobody can tell any more how it went. */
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
    // After a command without an answer, even a known state is news: it shows that the printer still works on the print.
    if (isKnown && !ext.job?.isMachineSilent.value) return;
    if (stage === 'CANCEL_PROCESS' && !isKnown && !isKitAtOthers(shownPrintOf(ext).id)) {
      void endKitWorks(ext);
    }
    ext.updateDeviceInfo({ currentStatus });
  }
}
