import type { DeviceControl } from '../../motion/device-control';
import type { CalibratedPrinter } from '../../scan/calib-data-manager';

/** The printer as its first calibration needs it. */
export type InitPrinter = CalibratedPrinter & { readonly deviceControl: DeviceControl };
