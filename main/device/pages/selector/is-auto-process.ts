import { deviceManager } from '../../app';
import { hostCodeOf } from '../../models';

/** Whether a machine of one of these extensions is connected, so that the user need not choose one. */
export function isAutoProcess(extIds: readonly string[] = []): boolean {
  const codes = extIds.map(hostCodeOf);
  return deviceManager.connected.value && codes.includes(hostCodeOf(deviceManager.extId.value));
}
