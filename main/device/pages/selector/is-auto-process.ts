import { deviceManager } from '../../manager/app-wiring';

const deviceCodeOf = (extId: string) => (extId === 'SabloMax' ? 'LR320' : extId);

/** Whether a machine of one of these extensions is connected, so that nobody needs to pick one. */
export function isAutoProcess(extIds: readonly string[] = []): boolean {
  const codes = extIds.map(deviceCodeOf);
  return deviceManager.connected.value && codes.includes(deviceCodeOf(deviceManager.extId.value));
}
