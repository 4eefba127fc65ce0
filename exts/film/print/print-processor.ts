import type { MachineState } from '@/ext-framework/contract/machine-state';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { isRefusal, mayBeRefusal } from '@/ext-framework/core/errors/order-failures';
import { type Road, settleCopies } from '@/ext-framework/processing/delivery/roads';
import type { Send } from '../../printer-core/last-word';
import { LOOK_LIMIT_MS } from '../../printer-core/left-off';
import type { FilmPrinter } from '../film-printer';
import { toMachineState } from '../task-list/device-status';
import { type FilmTaskRecord, isEnded } from '../task-list/film-task';
import { askQueue, refuseBehind, refuseUntold } from '../task-list/printer-queue';
import { isAtPrinter, isBegun, isOther } from '../task-list/reconcile';
import { shownPrintOf } from '../task-list/shown-print';
import type { PrintTaskFiles } from '../task-list/task-files';
import { NewPrint, type PreWork } from './new-print';
import type { PrintDataType } from './pass-transfer';
import { PhonePrint } from './phone-print';
import type { PhoneRip } from './phone-rip';
import { PrintCancels } from './print-cancels';

/** Makes, starts, pauses and cancels the tasks of this phone. */
export class FilmPrintProcessor extends PrintCancels {
  readonly newPrint: NewPrint;
  readonly phonePrint: PhonePrint;

  constructor(ext: FilmPrinter) {
    super(ext);
    this.newPrint = new NewPrint(ext, this.logger);
    this.phonePrint = new PhonePrint(ext, this.runs, this.logger);
  }

  // A new print.

  showTaskMessage = (task?: FilmTaskRecord) => this.newPrint.showTaskMessage(task);
  preWorkForPrint = (options?: PreWork) => this.newPrint.preWorkForPrint(options);
  createPVTask = (type: string) => this.newPrint.createPVTask(type);

  // Its data, where the phone makes them.

  startAutoPrint = (task?: PrintTaskFiles) => this.phonePrint.startAutoPrint(task);
  startFileRIP = (task: PrintTaskFiles) => this.phonePrint.rip.startFileRIP(task);
  generatePrnOrPd = (kind: string, outputPath: string, inputPath?: string) =>
    this.phonePrint.rip.generatePrnOrPd(kind, outputPath, inputPath);
  getRIPPercent = (path: string) => this.phonePrint.rip.getRIPPercent(path);
  executeWithInterval = (...work: Parameters<PhoneRip['executeWithInterval']>) =>
    this.phonePrint.rip.executeWithInterval(...work);
  startUploadPD = (task: PrintTaskFiles) => this.phonePrint.transfer.startUploadPD(task);
  multiplyUploadPass = (folder: string, taskId: string) =>
    this.phonePrint.transfer.multiplyUploadPass(folder, taskId);
  uploadPassData = (path: string, taskId: string, dataType: PrintDataType) =>
    this.phonePrint.transfer.uploadPassData(path, taskId, dataType);
  clearUploadPDTimer = () => this.phonePrint.transfer.clearUploadPDTimer();
  stopTaskRIP = (taskId: string) => this.runs.stop(taskId);

  // Commands.

  async startProcessing(
    taskId: string,
    status: string,
    isShown = true,
    send: Send = this.lastWord.beginStart(),
  ): Promise<unknown> {
    await settleCopies(this.ext, { isPatient: true });
    await this.assertStartable(taskId);
    if (this.cancelled.has(taskId)) throw new Error('the print was cancelled');
    const { taskController } = this.ext;
    const { changes } = taskController;
    const answer = await this.unconfirmed.start(taskId, {
      send,
      order: () => this.keptCancels.start(taskId, () => this.ext.apis!.startTask()),
      isPrinting: async () => (await this.askStage(taskId)) === 'START_PROCESS',
    });
    taskController.started = { id: taskId, changes };
    if (isShown) {
      const text = `device.pv210.${status.startsWith('PAUSE') ? 'continue' : 'start_printing'}`;
      this.ext.showToast('success', text, text);
    }
    return answer;
  }

  /** The stage of the task that the printer tells now. */
  private async askStage(taskId: string, limitMs?: number): Promise<MachineState | undefined> {
    const task = (await askQueue(this.ext, limitMs))?.tasks.find(({ id }) => id === taskId);
    return task && toMachineState(task.currentStatus ?? '');
  }

  async pauseProcessing(
    taskId: string,
    isShown = true,
    send: Send = this.lastWord.beginPause(),
  ): Promise<unknown> {
    await this.assertPausable(taskId);
    const road = await send(() => this.halt('pausePrint', taskId)).catch(async (error): Promise<Road> => {
      // The printer may have paused the print by itself. If it has answered at all it may only be slow, and gets more time.
      const stage = await this.askStage(taskId, mayBeRefusal(error) ? LOOK_LIMIT_MS : undefined);
      if (stage === 'PAUSE_PROCESS') return isRefusal(error) ? 'own' : 'cloud';
      throw error;
    });
    // Without the LAN the printer's own report doesn't arrive, and the cloud may lose it, too.
    const isUntold = road === 'cloud' || this.ext.isCloudOnly;
    // The print may have been cancelled meanwhile.
    if (isUntold && !isEnded(shownPrintOf(this.ext))) this.ext.taskController.showPaused(taskId);
    if (isShown) this.ext.showToast('success', 'device.pv210.pause');
    return road;
  }

  // Start and pause name no task: the printer applies them to the print that it works on, whoever has ordered that.

  /** Fails when the printer works on another print, or doesn't tell what it works on. */
  private async assertStartable(taskId: string): Promise<void> {
    const { ext } = this;
    await this.assertReachable(taskId);
    this.assertAvailable();
    const queue = await askQueue(ext, LOOK_LIMIT_MS);
    if (!queue && !this.isNext(taskId)) refuseUntold();
    const current = queue?.tasks.find(isAtPrinter);
    if (current && current.id !== taskId) refuseBehind(ext, current);
    // Somebody may have opened a lid while the printer was asked.
    this.assertAvailable();
  }

  /** A pause is possible with little film, with an open lid, and when the printer doesn't tell what it works on. */
  private async assertPausable(taskId: string): Promise<void> {
    await this.assertReachable(taskId);
    const { tasks = [] } = (await askQueue(this.ext)) ?? {};
    // Between two steps the queue may lack the print that is running, and begin with the next one.
    const isListed = tasks.some(({ id }) => id === taskId);
    const current = tasks.find(isOther(isListed ? isAtPrinter : isBegun, this.ext));
    if (current && current.id !== taskId) refuseBehind(this.ext);
  }

  /** Fails unless the task's own printer is connected. */
  private async assertReachable(taskId: string): Promise<void> {
    const { ext } = this;
    const task = await ext.taskController.checkTaskExtInstanceId(taskId);
    const isReachable = task && ext.taskController.isSelftTask(task.snCode) && ext.connected;
    if (!isReachable) raiseCommonError(CommonError.DISCONNECTED);
  }

  private assertAvailable(): void {
    const { ext } = this;
    if (ext.isDeviceAvailable({ action: 'print' })) return;
    const tip = ext.getBusyTipsForAction('print') || 'device.pv210.occupied';
    raiseCommonError({ ...CommonError.BUSY, msg: ext.formatMsg(tip) });
  }

  /**
   * Whether the printer comes to this task next. Through the cloud it tells no queue, but it reports what becomes of its
   * prints while the phone is connected.
   */
  private isNext(taskId: string): boolean {
    const { ext } = this;
    const shown = shownPrintOf(ext);
    const isHeard = ext.isCloudOnly && ext.deviceInfo.currentStatus !== 'DISCONNECT';
    // A print that is only known from the phone's record doesn't count: the paused one may be another phone's, and somebody
    // may be handling its film.
    return isHeard && shown.id === taskId && isAtPrinter(shown) && ext.taskController.recalled.id !== taskId;
  }
}
