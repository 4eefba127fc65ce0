import type { Logger } from '@/common/log';
import type { DeviceExtBase } from '../../core/base/device-ext-base';

interface TaskConfigs {
  taskId?: unknown;
}

/** The task that the device works on, or the empty text. Over the cloud alone not every device tells it at once. */
export async function readDeviceTaskId(
  { apis, connector }: Pick<DeviceExtBase, 'apis' | 'connector'>,
  logger: Logger,
): Promise<string> {
  try {
    const configs = await apis!.getConfigs!<TaskConfigs | undefined>();
    if (configs?.taskId) return String(configs.taskId);
  } catch (error) {
    logger.warn('fetchDeviceTaskId getConfigs failed', error);
  }
  if (!connector?.isMqttConnected || !apis?.getAllDeviceInfo) return '';
  try {
    const info = await apis.getAllDeviceInfo<{ configInfo?: TaskConfigs } | undefined>();
    logger.log('fetchDeviceTaskId getAllDeviceInfo', info?.configInfo);
    return String(info?.configInfo?.taskId ?? '');
  } catch (error) {
    logger.warn('fetchDeviceTaskId getAllDeviceInfo fallback failed', error);
    return '';
  }
}
