import type { DeviceReport } from '@/ext-framework/core/reports/report-map';
import type { SabloMaxDevice } from '../device/sablo-max-device';

/** Buttons as the definitions number them. */
const PEDAL = '5';

const ENCLOSURE_TIP = 'device.sablomax.enclosure_turn_enclosure';
const WAITING: readonly (string | undefined)[] = ['PAUSE_PROCESS', 'BEFORE_START'];

/** The pedal starts a job; with the lid open the machine lets it pass, and the user wonders why. */
export function onShortPress(ext: SabloMaxDevice, { type, info }: DeviceReport): undefined {
  ext.logInfo('SHOERT_PRESS', type, info);
  const button = ext.config.buttonTypeMap[String(info)] ?? '';
  ext.emit('SHOERT_PRESS', button);
  const { gapCheckWithKey, gapCheck, gapClose, currentStatus } = ext.deviceInfo;
  if (button !== PEDAL || !gapCheckWithKey || gapCheck || gapClose) return;
  if (WAITING.includes(currentStatus)) ext.message.warning(ENCLOSURE_TIP);
}

export function onLongPress(ext: SabloMaxDevice, { type, info }: DeviceReport): undefined {
  ext.logInfo('LONG_PRESS', type, info);
  ext.emit('LONG_PRESS', ext.config.buttonTypeMap[String(info)] ?? '');
}
