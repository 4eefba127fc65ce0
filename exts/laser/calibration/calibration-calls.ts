/*
 * Turns four calibration services into one flat table of functions, so that a caller needs only a
 * name and arguments and no service object. The functions keep no state and check nothing: they
 * pass their arguments on and hand back the service's answer, so the order of steps and the
 * handling of failures are left to the services.
 */
import type { LaserOffsets } from './calibration-record';
import type { ConsistencyCalibration } from './consistency-calibration';
import type { FocusCalibration, FocusMaterial } from './focus-calibration';
import type { RedBlueCalibration } from './red-blue-calibration';
import type { LightOffsets, RedBlueCalibrationV2, Substep } from './red-blue-calibration-v2';

interface Services {
  redBlueCalibration: RedBlueCalibration;
  redBlueCalibrationV2: RedBlueCalibrationV2;
  focusCalibration: FocusCalibration;
  consistencyCalibration: ConsistencyCalibration;
}

/** The names under which the native screens call the calibrations of a laser. */
export const calibrationCalls = ({
  redBlueCalibration: lights,
  redBlueCalibrationV2: lightsV2,
  focusCalibration: focus,
  consistencyCalibration: camera,
}: Services) => ({
  // Goes to the second service, although its name lacks the V2. The async wrapper makes a promise
  // of the answer, and a rejection of a throw, whether or not getPlan is async itself.
  calibGetPlan: async () => lightsV2.getPlan(),
  calibResetToReady: () => lights.resetToReady(),
  calibStartEngraving: () => lights.startEngraving(),
  calibCancelEngraving: () => lights.cancelEngraving(),
  calibTakePhoto: () => lights.takePhoto(),
  calibAutoAlign: () => lights.autoAlign(),
  calibSetOffset: (offsets?: LaserOffsets) => lights.setLaserOffset(offsets),
  calibFinish: () => lights.finishCalibration(),
  calibClear: () => lights.clearCalibration(),

  calibV2ResetToReady: () => lightsV2.resetToReady(),
  calibV2StartEngraving: () => lightsV2.startEngraving(),
  calibV2CancelEngraving: () => lightsV2.cancelEngraving(),
  calibV2TakePhoto: (substep: Substep) => lightsV2.takePhoto(substep),
  calibV2AutoAlign: (substep: Substep) => lightsV2.autoAlign(substep),
  calibV2Save: (offsets: LightOffsets) => lightsV2.save(offsets),
  calibV2Finish: () => lightsV2.finish(),
  calibV2Clear: () => lightsV2.clear(),

  focusReset: () => focus.reset(),
  focusMoveZ: (distance: number) => focus.focusMoveZ(distance),
  focusWalkBorder: () => focus.walkBorder(),
  // The caller sends one object, but the service takes its values by position, with the platform
  // before the material. Swapping the two thicknesses would be easy to overlook.
  focusUploadGcode: ({ power, platformThickness, thickness }: FocusMaterial) =>
    focus.uploadFocusGcode(power, platformThickness, thickness),
  focusSaveZCompensate: (selected: number) => focus.saveZCompensate(selected),
  focusCancel: () => focus.cancel(),

  consistencyZReset: () => camera.zReset(),
  consistencyCapture: () => camera.capture(),
  consistencyRunAlgo: () => camera.runAlgo(),
  consistencySyncToCloud: () => camera.syncToCloud(),
  consistencyDiscardTmp: () => camera.discardTmp(),
});

/**
 * Derived from the table, so a call that is added or changed there changes this type, too.
 */
export type CalibrationCalls = ReturnType<typeof calibrationCalls>;
