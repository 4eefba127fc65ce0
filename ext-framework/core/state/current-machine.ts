import type { DeviceExtBase } from '../base/device-ext-base';

/** The user works with another machine. False while he has not chosen any. */
export const isOtherCurrent = ({
  appContext,
  instanceId,
}: Pick<DeviceExtBase, 'appContext' | 'instanceId'>): boolean =>
  Boolean(appContext.instanceId) && appContext.instanceId !== instanceId;
