import type { SabloMaxDevice } from './sablo-max-device';

/** For models whose frames depend on this temperature. Stored without an event, as only the next program needs it. */
export async function readBlueLaserTemperature(ext: SabloMaxDevice): Promise<unknown> {
  const blueLaserTemp = await ext.apis?.getBlueLaserNTC?.().catch(() => undefined);
  ext.logInfo('getBlueLaserNTC', { blueLaserTemp });
  ext.deviceInfo.blueLaserTemp = blueLaserTemp;
  return blueLaserTemp;
}
