import type { DeviceExtBase } from '../base/device-ext-base';

/** The user works with another machine. Before he has chosen one, none is. */
export const isOtherCurrent = ({
  appContext,
  instanceId,
}: Pick<DeviceExtBase, 'appContext' | 'instanceId'>): boolean =>
  Boolean(appContext.instanceId) && appContext.instanceId !== instanceId;
