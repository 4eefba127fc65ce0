import type { ProcessMode } from '@/ext-framework/contract/processing';
import type { PartExt } from '../device/fennow-max-ext';
import { emptyProcessLists } from '../device/ui-state';
import type { ProcessListEntry } from './process-tasks';

/** In these modes the user changes the tool between two tasks, and the page tells him when. */
const severalToolModes: readonly ProcessMode[] = [
  'FREE_COMBINATION',
  'KNIFE_COMBINE',
  'BRUSH_PAINTING',
  'PRESS_PRINT',
];

/** What the prepared job consists of, and how far it is: the lists of `ext.page.processing`. */
export class JobSteps {
  constructor(private readonly ext: PartExt<'processingMode'>) {}

  /** The indices of the processes that the machine does next. */
  get currentTask(): number[] {
    const { taskList, processTaskId } = this.ext.page.processing;
    return taskList[processTaskId]?.ids ?? [];
  }

  get currentProcesses(): ProcessListEntry[] {
    const { processList } = this.ext.page.processing;
    return this.currentTask.flatMap((index) => processList[index] ?? []);
  }

  isLaserTask(): boolean {
    return this.ext.page.processing.processList.some(({ processHead }) => processHead === 'LASER');
  }

  get isNotLaserTask(): boolean {
    return this.ext.page.processing.processList.some(({ processHead }) => processHead !== 'LASER');
  }

  initProcessTask(): void {
    const lists = Object.entries({ processTaskId: 0, ...emptyProcessLists() });
    this.ext.updateReactiveData(lists.map(([name, value]) => [`processing.${name}`, value]));
  }

  updateTaskFinish(): void {
    const { processList, taskList, processTaskId } = this.ext.page.processing;
    const { currentTask } = this;
    const done = <T extends object>(entry: T, isDone: boolean) => (isDone ? { ...entry, isDone } : entry);
    this.ext.updateReactiveData([
      ['processing.processList', processList.map((entry, at) => done(entry, currentTask.includes(at)))],
      ['processing.taskList', taskList.map((entry, at) => done(entry, at === processTaskId))],
    ]);
    this.checkVisibleProcessingPage();
  }

  private checkVisibleProcessingPage(): void {
    const { page, processingMode } = this.ext;
    if (page.processing.taskList.length < 2 || !severalToolModes.includes(processingMode)) return;
    this.ext.updateReactiveData('processing.visible', true);
  }

  /** Only for a job with a single program an estimate is known. */
  takeEstimate(seconds: number): void {
    const { processList, taskList } = this.ext.page.processing;
    if (!(seconds > 0) || processList.length !== 1) return;
    const estimatedTime = Math.ceil(seconds);
    this.ext.updateReactiveData([
      ['processing.processList', [{ ...processList[0], totalTime: estimatedTime }]],
      ['processing.taskList', taskList.map((task) => ({ ...task, estimatedTime }))],
    ]);
  }
}
