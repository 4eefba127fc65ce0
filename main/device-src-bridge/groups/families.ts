/*
 * Groups the endpoint tables into registration functions, so that a caller can register one family
 * without the others. Importing this module loads the tables but defines no endpoint; that happens
 * when one of the exported functions is called. A new table has to be passed to one of the
 * `family` calls to be registered here.
 */
import { type BridgeEndpoint, defineEndpoint } from '../core/registry';
import { accessoryEndpoints } from './accessories';
import { bleEndpoints } from './ble';
import { deviceEndpoints } from './device';
import { ew550Endpoints } from './ew550';
import { fennowMaxEndpoints } from './fennow';
import { fennowCalibrationEndpoints } from './fennow-calibration';
import { filmEndpoints } from './film';
import { gavroEndpoints } from './gavro';
import { laserEndpoints } from './laser';
import { laserCalibrationEndpoints } from './laser-calibration';
import { printerEndpoints } from './printer';
import { processManagerEndpoints } from './process-manager';
import { processingEndpoints } from './processing';
import { sabloEndpoints } from './sablo';
import { uvCalibrationEndpoints } from './uv-calibrations';
import { uvHeatEndpoints } from './uv-heat';
import { uvJobEndpoints } from './uv-jobs';
import { uvSetUpEndpoints } from './uv-set-up';

/**
 * Keeps the tables in a closure and returns the function that registers them.
 */
function family(...tables: BridgeEndpoint[][]): () => void {
  return () => {
    // `flat` removes one level, so the endpoints are defined table by table in the order of the
    // arguments: for the laser family, the calibration endpoints come first.
    for (const endpoint of tables.flat()) defineEndpoint(endpoint);
  };
}

/** These urls have no prefix. */
export const registerCommonEndpoints = family(deviceEndpoints, processingEndpoints, accessoryEndpoints);
export const registerBleEndpoints = family(bleEndpoints);
export const registerPmEndpoints = family(processManagerEndpoints);
export const registerLaserEndpoints = family(laserCalibrationEndpoints, laserEndpoints);
export const registerPrinterEndpoints = family(
  printerEndpoints,
  filmEndpoints,
  uvJobEndpoints,
  uvSetUpEndpoints,
  uvCalibrationEndpoints,
  uvHeatEndpoints,
);
export const registerLr310Endpoints = family(sabloEndpoints);
export const registerFennowMaxEndpoints = family(fennowMaxEndpoints, fennowCalibrationEndpoints);
export const registerCm420Endpoints = family(gavroEndpoints);
export const registerHeatPressEndpoints = family(ew550Endpoints);
