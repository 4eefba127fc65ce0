import { QoApi } from '@/main/services/facade';
import type { DebugProcessManager } from './current-ext';

/** Where the phone keeps the open project, in the app data folder. */
export const OPEN_PROJECT = 'vyxFile.vyx';

const projectPath = () => `${QoApi.appDataPath}/${OPEN_PROJECT}`;

/** Makes the job of the project's active canvas, and sends it to the machine. */
export async function uploadOpenProject(manager: DebugProcessManager): Promise<unknown> {
  await manager.generateGcodeFromVyx!(projectPath(), '');
  return manager.uploadGCode!({ autoStart: 0 });
}

export async function frameOpenProject(manager: DebugProcessManager): Promise<unknown> {
  const { border } = await manager.generateGcodeFromVyx!(projectPath(), '', true);
  return manager.startWalkBorder!(await QoApi.fileHelper.read2Str(`${QoApi.appDataPath}/${border}`));
}
