import type { Logger } from '@/common/log';
import type { DeviceExtBase } from '../../core/base/device-ext-base';

interface TaskConfigs {
  taskId?: unknown;
}

/**
 * The id of the task that the machine works on. Empty without a task, undefined without an answer. Through the cloud alone,
 * not every machine answers at once.
 */
export async function readMachineTask(
  { apis, connector }: Pick<DeviceExtBase, 'apis' | 'connector'>,
  logger: Logger,
): Promise<string | undefined> {
  let taskId: string | undefined;
  try {
    const configs = await apis!.getConfigs!<TaskConfigs | undefined>();
    taskId = String(configs?.taskId ?? '');
  } catch (error) {
    logger.warn('fetchDeviceTaskId getConfigs failed', error);
  }
  if (taskId || !connector?.isMqttConnected || !apis?.getAllDeviceInfo) return taskId;
  try {
    const info = await apis.getAllDeviceInfo<{ configInfo?: TaskConfigs } | undefined>();
    logger.log('fetchDeviceTaskId getAllDeviceInfo', info?.configInfo);
    return String(info?.configInfo?.taskId ?? '');
  } catch (error) {
    logger.warn('fetchDeviceTaskId getAllDeviceInfo fallback failed', error);
    return taskId;
  }
}
