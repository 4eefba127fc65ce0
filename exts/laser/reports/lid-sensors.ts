import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import type { DeviceReport } from '@/ext-framework/core/reports/report-map';
import type { SabloMaxDevice } from '../device/sablo-max-device';

type LidField = 'gapH3' | 'gapMCU' | 'gapRK3562';

/** The field in which the last report of each sensor is kept. */
export type LidSensors = Readonly<Record<string, LidField>>;

/**
 * Which sensors see the lid closed, after the report of one. A report that names no sensor counts for all. From an unknown
 * sensor, only an open lid counts.
 */
export function hearLidSensor(
  known: LaserInfo,
  { type, info }: DeviceReport,
  sensors: LidSensors,
): Partial<Record<LidField, boolean>> {
  const isClosed = type === 'CLOSE';
  const isUnknown = !Object.hasOwn(sensors, String(info));
  const isNamed = typeof info === 'string' && info !== '';
  const speaksForAll = isUnknown && !(isNamed && isClosed);
  return Object.fromEntries(
    Object.entries(sensors).map(([sensor, field]) => [
      field,
      speaksForAll || info === sensor ? isClosed : (known[field] ?? false),
    ]),
  );
}

const keyedSensors: LidSensors = { MCU: 'gapMCU', RK3562: 'gapRK3562' };

/** For machines that may have a safety key: with it, both sensors must see the lid closed. */
export function takeKeyedLidReport(ext: SabloMaxDevice, report: DeviceReport): undefined {
  const lid = hearLidSensor(ext.deviceInfo, report, keyedSensors);
  const supportMD = ext.md?.isSupport;
  const gapClose = supportMD ? lid.gapMCU && lid.gapRK3562 : lid.gapMCU || lid.gapRK3562;
  ext.logInfo('====gapSocket', { ...lid, supportMD, gapClose });
  ext.updateDeviceInfo({ ...lid, gapClose });
}
