import { QoApi } from '@/main/services/facade';
import type { DebugProcessManager } from './current-ext';

/** Where the phone keeps the open project, in the app data folder. */
export const OPEN_PROJECT = 'vyxFile.vyx';

const projectPath = () => `${QoApi.appDataPath}/${OPEN_PROJECT}`;

/** Makes the job of the project's active canvas, and sends it to the machine unless it is cancelled meanwhile. */
export async function uploadOpenProject(
  manager: DebugProcessManager,
  cancelled: AbortSignal,
): Promise<unknown> {
  await manager.generateGcodeFromVyx!(projectPath(), '');
  cancelled.throwIfAborted();
  return manager.uploadGCode!({ autoStart: 0 });
}

export async function frameOpenProject(
  manager: DebugProcessManager,
  cancelled: AbortSignal,
): Promise<unknown> {
  const { border } = await manager.generateGcodeFromVyx!(projectPath(), '', true);
  const program = await QoApi.fileHelper.read2Str(`${QoApi.appDataPath}/${border}`);
  cancelled.throwIfAborted();
  return manager.startWalkBorder!(program);
}
