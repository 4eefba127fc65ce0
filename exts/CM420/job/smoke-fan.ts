import { failureText } from '@/common/failure-text';
import { ownEntry } from '@/common/records';
import { askTwice } from '@/common/timing';
import type { Cm420Ext } from '../device/cm420-ext';

const configByType: Readonly<Record<string, string>> = {
  VECTOR_ENGRAVING: 'smokeFanEngraveSpeed',
  FILL_VECTOR_ENGRAVING: 'smokeFanBitmapSpeed',
  BITMAP_ENGRAVING: 'smokeFanBitmapSpeed',
  VECTOR_CUTTING: 'smokeFanCuttingSpeed',
};

/** The highest speed that any part of the job needs; 0 if none needs the fan. */
export async function maxSmokeFanSpeed(
  ext: Cm420Ext,
  types: readonly string[] = ext.taskProcessingTypes,
): Promise<number> {
  const asked = askTwice(() => ext.settings.getConfigs());
  await asked.catch((error) => ext.logWarn('getMaxSmokeFanSpeed', failureText(error)));
  // If the answer is empty, the known settings are used: without the fan a cut would burn in its own smoke.
  const { config } = ext.deviceInfo;
  const speeds = types.map((type) => Number(config?.[ownEntry(configByType, type) ?? '']));
  return Math.max(0, ...speeds.filter(Number.isFinite));
}
