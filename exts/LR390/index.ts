export { isCostDownHardwareVersion } from '@/gcode/series/lr/pass-through';
export {
  RedBlueCalibrationV2,
  SUBSTEP_BASE,
  V2_UV_BLUE_CALIBRATION_ENABLED,
} from '../laser/calibration/red-blue-calibration-v2';
export { resolveFlCalibBigBlueAbsPath } from '../laser/device/calibration-files';
export { Lr390Ext as Ext } from './lr390-ext';
