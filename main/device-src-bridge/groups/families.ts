import { type BridgeEndpoint, defineEndpoint } from '../core/registry';
import { accessoryEndpoints } from './accessories';
import { bleEndpoints } from './ble';
import { deviceEndpoints } from './device';
import { laserEndpoints } from './laser';
import { laserCalibrationEndpoints } from './laser-calibration';
import { processManagerEndpoints } from './process-manager';
import { processingEndpoints } from './processing';

function family(...tables: BridgeEndpoint[][]): () => void {
  return () => {
    for (const endpoint of tables.flat()) defineEndpoint(endpoint);
  };
}

/** The urls without a prefix. */
export const registerCommonEndpoints = family(deviceEndpoints, processingEndpoints, accessoryEndpoints);
export const registerBleEndpoints = family(bleEndpoints);
export const registerPmEndpoints = family(processManagerEndpoints);
export const registerLaserEndpoints = family(laserCalibrationEndpoints, laserEndpoints);
