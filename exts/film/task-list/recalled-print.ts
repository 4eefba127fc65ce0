import { hasPassed } from '@/common/timing';
import type { FilmPrinter } from '../film-printer';
import { FilmDeviceStatus } from '../tables/device-status';
import { type FilmTaskRecord, isEnded, type LocalTaskListSnapshot } from './film-task';
import { isAtPrinter, isOfPrinter } from './reconcile';

/** Between two steps of a print the printer calls itself idle for less. */
const REST_MS = 20_000;

/** The print of which only the phone's record says that the printer is at it. */
export class RecalledPrint {
  id = '';
  /** The printer has been without a print since, or is at that of another phone. */
  isOver = false;
  private freeSince = 0;

  constructor(private readonly ext: Pick<FilmPrinter, 'isInPVProcessing'>) {}

  look(): void {
    this.freeSince = this.ext.isInPVProcessing ? 0 : this.freeSince || Date.now();
    this.isOver ||= this.freeSince > 0 && hasPassed(REST_MS, this.freeSince);
  }

  forgetRest(): void {
    this.freeSince = 0;
  }

  /** The printer itself has told of a print of this phone. */
  noteTold(id: string, currentStatus: string): void {
    if (this.id === id) this.id = '';
    if (!isEnded({ currentStatus })) this.isOver = false;
  }
}

/**
 * Through the cloud a printer doesn't tell whose print it is at. Who was away takes it for this phone's by its record, unless
 * the print would be over by now: who cancelled it then could end that of another phone.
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
