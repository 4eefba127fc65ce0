import { failureText } from '@/common/failure-text';
import { ownEntry, type PlainRecord } from '@/common/records';
import type { Cm420Ext } from '../device/cm420-ext';

const configByType: Readonly<Record<string, string>> = {
  VECTOR_ENGRAVING: 'smokeFanEngraveSpeed',
  FILL_VECTOR_ENGRAVING: 'smokeFanBitmapSpeed',
  BITMAP_ENGRAVING: 'smokeFanBitmapSpeed',
  VECTOR_CUTTING: 'smokeFanCuttingSpeed',
};

/** The fastest that any part of the job needs, 0 when none does. */
export async function maxSmokeFanSpeed(
  ext: Cm420Ext,
  types: readonly string[] = ext.taskProcessingTypes,
): Promise<number> {
  let configs: PlainRecord | undefined;
  try {
    configs = await ext.settings.getConfigs();
  } catch (error) {
    ext.logWarn('getMaxSmokeFanSpeed', failureText(error));
    configs = ext.deviceInfo.config;
  }
  const speeds = types.map((type) => Number(configs?.[ownEntry(configByType, type) ?? '']));
  return Math.max(0, ...speeds.filter(Number.isFinite));
}
