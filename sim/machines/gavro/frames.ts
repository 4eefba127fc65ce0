import { isRecord } from '@/common/records';
import type { Report } from '../machine';

const jobSteps: Record<string, [mode: string, action: string]> = {
  WORK_PREPARED: ['WorkReady', 'ready'],
  WORK_STARTED: ['WorkPlay', 'start'],
  WORK_PAUSED: ['WorkPause', 'pause'],
  WORK_STOPED: ['WorkCancel', 'cancel'],
  WORK_FINISHED: ['finish', 'finish'],
};
const modes: Record<string, string> = { P_IDLE: 'Idle', P_UPGRADE: 'Upgrade' };

const state = (mode: string) => ({ '/v1/platform/device/state': { mode } });

/** Turns a report into the paths by which the app knows it. Undefined for what a Gavro does not report. */
export function gavroFrame(
  { module, type, info }: Report,
  namesTask = true,
): Record<string, unknown> | undefined {
  if (module.startsWith('/')) return { [module]: info };
  if (module === 'GAP') return { '/v1/project/peripheral/lid': { state: type === 'OPEN' } };
  if (module === 'MACHINE_INFO') return { '/v1/platform/device/machine-info': info };
  if (module !== 'STATUS_CONTROLLER') return undefined;
  if (type === 'MODE_CHANGE') {
    const mode = isRecord(info) ? modes[String(info.mode)] : undefined;
    return mode ? state(mode) : undefined;
  }
  // While it frames, it waits for its job.
  const [mode, action] = jobSteps[info === 'framing' && type === 'WORK_STARTED' ? 'WORK_PREPARED' : type]!;
  const taskId = namesTask && isRecord(info) ? info.taskId : '';
  return { ...state(mode), '/v1/platform/device/process': { action, taskId } };
}
