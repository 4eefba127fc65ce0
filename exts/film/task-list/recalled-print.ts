import type { Logger } from '@/common/log';
import { hasPassed } from '@/common/timing';
import { LONGEST_REST_MS } from '@/ext-framework/contract/job-stages';
import type { FilmPrinter } from '../film-printer';
import { FilmDeviceStatus } from '../tables/device-status';
import { type FilmTaskRecord, isEnded, type LocalTaskListSnapshot } from './film-task';
import { isAtPrinter, isOfPrinter } from './reconcile';
import { shownPrintOf } from './shown-print';

/**
 * A print that is only known from the phone's own record: through the cloud, the printer doesn't tell whose print it works
 * on.
 */
export class RecalledPrint {
  id = '';
  /** Since then the printer was without a print, or it works on that of another phone. */
  isOver = false;
  private freeSince = 0;

  constructor(
    private readonly ext: FilmPrinter,
    private readonly logger: Logger,
  ) {}

  /**
   * After a restart of the app or a gap in the connection, the user could otherwise neither see nor cancel the print until
   * the LAN is back.
   */
  async follow(): Promise<void> {
    const { ext } = this;
    const { taskController: tasks } = ext;
    const { changes } = tasks;
    this.freeSince = ext.isInPVProcessing ? 0 : this.freeSince || Date.now();
    this.isOver ||= this.freeSince > 0 && hasPassed(LONGEST_REST_MS, this.freeSince);
    if (this.isOver) return this.withdraw();
    const isUnknown = () => !shownPrintOf(ext).id || ext.deviceInfo.currentStatus === 'DISCONNECT';
    const isNeeded = () => ext.isCloudOnly && isUnknown() && changes === tasks.changes;
    if (!isNeeded()) return;
    const task = recallPrint(ext, await tasks.getLocalTasks());
    if (!task || !isNeeded()) return;
    const { id, currentStatus } = task;
    this.logger.info('[PV-FLOW] recalled', id, currentStatus);
    if (!tasks.deviceTasks.some((known) => known.id === id)) tasks.deviceTasks = [task];
    if (shownPrintOf(ext).id !== id) tasks.shown.take(task);
    tasks.shown.setStage(id, currentStatus);
    this.id = id;
    ext.processingTaskBridge.notifyTaskListChange();
  }

  /** The print is over. A cancel would now end the print of another phone. */
  private withdraw(): void {
    const { id, ext } = this;
    const { taskController: tasks } = ext;
    if (!id) return;
    this.logger.info('[PV-FLOW] withdrawn', id);
    this.id = '';
    tasks.deviceTasks = tasks.deviceTasks.filter((task) => task.id !== id);
    if (shownPrintOf(ext).id === id) tasks.shown.clear();
    ext.processingTaskBridge.notifyTaskListChange();
  }

  forgetRest(): void {
    this.freeSince = 0;
  }

  /** The printer itself has reported a print of this phone. */
  noteTold(id: string, currentStatus: string): void {
    if (this.id === id) this.id = '';
    if (!isEnded({ currentStatus })) this.isOver = false;
  }
}

/**
 * Through the cloud a printer doesn't tell whose print it works on. By the phone's own record it is taken for this phone's,
 * but only until the time when that print should be over: after that, a cancel could end the print of another phone.
 */
export function recallPrint(
  { deviceInfo }: Pick<FilmPrinter, 'deviceInfo'>,
  { processingTasks, historyTasks }: LocalTaskListSnapshot,
): (FilmTaskRecord & { currentStatus: string }) | undefined {
  if (deviceInfo.curStatus !== FilmDeviceStatus.P_WORK) return undefined;
  const isUnderWay = (task: FilmTaskRecord) =>
    isOfPrinter(task, deviceInfo) &&
    isAtPrinter(task) &&
    Math.abs(Date.now() / 1000 - Number(task.updateAt)) < Number(task.estimatedTime);
  const task = [...processingTasks, ...historyTasks].find(isUnderWay);
  const currentStatus = deviceInfo.subMode === 'workPause' ? 'PAUSE_PROCESS' : 'START_PROCESS';
  return task && { ...task, currentStatus };
}
