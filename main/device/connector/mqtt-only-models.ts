import { machineModels } from '../models';

/** Models that are reached through the cloud only. */
export const onlyMqttDeviceCodes: readonly string[] = machineModels
  .filter(({ link }) => link?.isCloudOnly)
  .map(({ extId }) => extId);
