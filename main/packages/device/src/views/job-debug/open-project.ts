import type { Ext } from '@/ext-framework/contract/ext';
import { QoApi } from '@/main/services/facade';
import type { DebugProcessManager } from './current-ext';

/** The file in the app data folder in which the phone stores the open project. */
export const OPEN_PROJECT = 'vyxFile.vyx';

const projectPath = () => `${QoApi.appDataPath}/${OPEN_PROJECT}`;

/** Makes the job of the project's active canvas and sends it to the machine, unless the user cancels meanwhile. */
export async function uploadOpenProject(
  manager: DebugProcessManager,
  { orders }: Pick<Ext, 'orders'>,
): Promise<unknown> {
  const ordered = orders.begin('job');
  await manager.generateGcodeFromVyx!(projectPath(), '');
  ordered.throwIfAborted();
  return manager.uploadGCode!({ autoStart: 0 });
}

export async function frameOpenProject(
  manager: DebugProcessManager,
  { orders }: Pick<Ext, 'orders'>,
): Promise<unknown> {
  const ordered = orders.begin('frame');
  const { border } = await manager.generateGcodeFromVyx!(projectPath(), '', true);
  const program = await QoApi.fileHelper.read2Str(`${QoApi.appDataPath}/${border}`);
  ordered.throwIfAborted();
  return manager.startWalkBorder!(program);
}
