/*
 * Builds the calibration objects of one laser and puts them, together with the calls made from
 * them, directly on the laser object. They all work with the same CalibrationSteps, and the second
 * red-blue calibration also gets the first one, so these two are made ahead of the rest.
 */
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { type CalibrationCalls, calibrationCalls } from './calibration-calls';
import { CalibrationSteps } from './calibration-steps';
import { ConsistencyCalibration } from './consistency-calibration';
import { FocusCalibration } from './focus-calibration';
import { RedBlueCalibration } from './red-blue-calibration';
import { RedBlueCalibrationV2 } from './red-blue-calibration-v2';

/** What every laser gets from this folder. */
export interface LaserCalibrations extends CalibrationCalls {
  readonly calibrationSteps: CalibrationSteps;
  readonly redBlueCalibration: RedBlueCalibration;
  readonly redBlueCalibrationV2: RedBlueCalibrationV2;
  readonly focusCalibration: FocusCalibration;
  readonly consistencyCalibration: ConsistencyCalibration;
}

/** To be called after the control and the camera were made. */
export function installCalibrations(ext: SabloMaxDevice): void {
  const calibrationSteps = new CalibrationSteps(ext);
  const redBlueCalibration = new RedBlueCalibration(ext, calibrationSteps);
  const calibrations = {
    calibrationSteps,
    redBlueCalibration,
    redBlueCalibrationV2: new RedBlueCalibrationV2(ext, calibrationSteps, redBlueCalibration),
    focusCalibration: new FocusCalibration(ext, calibrationSteps),
    consistencyCalibration: new ConsistencyCalibration(ext, calibrationSteps),
  };
  // This changes the laser itself: a property of the same name is overwritten, and where both
  // sources share a name, the calls win.
  Object.assign(ext, calibrations, calibrationCalls(calibrations));
}
