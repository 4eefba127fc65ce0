import { isRecord, type PlainRecord } from '@/common/records';
import type { MachineState } from '@/ext-framework/contract/machine-state';
import type { UvPrinter } from '../uv-printer';

const counters = ['currentPrintPass', 'totalPrintPass', 'frameIndex', 'printNum'] as const;
export type PassCounters = Partial<Record<(typeof counters)[number], number>>;

/** All records that tell how far a task has come, the newest first. */
function passInfoCandidates(ext: UvPrinter, task: PassCounters & { id?: string }): PlainRecord[] {
  const { taskQueue, reactiveData, deviceInfo } = ext;
  const isMeant = (other: unknown) => isRecord(other) && other.id === task.id;
  const known = [
    reactiveData.processingTaskDetail,
    taskQueue.getProcessingTask(),
    taskQueue.deviceProTasks.find(isMeant),
    deviceInfo.deviceProTasks?.find(isMeant),
  ];
  return [task, ...known.filter(isMeant)] as PlainRecord[];
}

/** A printer may report a task as cancelled that it has printed to its end. */
export function detectPassCompletion(
  ext: UvPrinter,
  task: PassCounters & { id?: string },
): { isComplete: boolean; reason?: 'passComplete' | 'lastFrameComplete'; detail: PassCounters } {
  const candidates = passInfoCandidates(ext, task);
  const detail: PassCounters = Object.fromEntries(
    counters.map((name) => [name, candidates.map((each) => each[name]).find(Number.isFinite)]),
  );
  const { currentPrintPass: pass, totalPrintPass: passes, frameIndex = 0, printNum = 0 } = detail;
  if (pass !== undefined && passes !== undefined) {
    // The passes may be those of a single copy. If the printer doesn't count copies, its queue always tells the first one.
    const copy = Number(candidates.find((each) => each.currentPrintPass === pass)?.frameIndex);
    const isEarlierCopy = copy > 1 && copy < printNum;
    const isComplete = passes > 0 && pass >= passes && !isEarlierCopy;
    return { isComplete, ...(isComplete && { reason: 'passComplete' }), detail };
  }
  const isComplete = printNum > 1 && frameIndex >= printNum;
  return { isComplete, ...(isComplete && { reason: 'lastFrameComplete' }), detail };
}

/** A task that was printed to its end has not been cancelled, whatever the printer says. */
export function correctEnd(
  ext: UvPrinter,
  task: PassCounters & { id?: string },
  stage: MachineState | undefined,
): MachineState | undefined {
  return stage === 'CANCEL_PROCESS' && detectPassCompletion(ext, task).isComplete ? 'FINISH_PROCESS' : stage;
}
