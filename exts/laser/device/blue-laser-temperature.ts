import type { SabloMaxDevice } from './sablo-max-device';

/** For models that frame by it. Written without an event: only the next program asks for it. */
export async function readBlueLaserTemperature(ext: SabloMaxDevice): Promise<unknown> {
  const blueLaserTemp = await ext.apis?.getBlueLaserNTC?.().catch(() => undefined);
  ext.logInfo('getBlueLaserNTC', { blueLaserTemp });
  ext.deviceInfo.blueLaserTemp = blueLaserTemp;
  return blueLaserTemp;
}
