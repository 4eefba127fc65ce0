/*
 * Declares the bridge endpoints for calibrating the beams, the focus and the camera of laser
 * models. Each entry ties a URL to a method name, with schemas for request and response, the
 * errors it may raise and, where the raw answer needs it, a `shape` that turns it into the
 * response. For the beams, the version answered by "lr/calibGetPlan" tells the caller which of two
 * sets of endpoints to go through. Entries that set the machine in motion or store values mostly
 * pick their machine through the functions taken from `calibratedMachine`.
 */
import * as z from 'zod';
import type { CheckKey } from '@/common/business-error';
import { callEndpoint } from '../core/call';
import { assertNotHeld } from '../core/held-calls';
import type { BridgeEndpoint } from '../core/registry';
import { connectionGuard, laserMotionGuard } from '../core/schemas';
import { flag, number, record, text, wrapped } from '../core/shapes';
import { calibratedMachine } from './calibrated-machine';

/**
 * One call supplies both beam lists and the focus list. A call for each list would give each its
 * own functions, and any state behind them would no longer be common to the wizards.
 */
const { toCalibrate, toStore, toToggle, toCancel } = calibratedMachine();

/**
 * The schema that describes a point in requests and responses. `readPoint` below builds the same
 * from a raw answer, so a change to one needs a change to the other.
 */
const point = z.object({ x: z.number(), y: z.number() });
const readPoint = record({ x: number, y: number });
/**
 * Spread into the photo endpoints, so that schema and reader can't drift apart: both use the key
 * `photoPath`. A method that answers "/tmp/a.png" gives { photoPath: "/tmp/a.png" }.
 */
const photo = {
  response: z.object({ photoPath: z.string() }),
  shape: wrapped('photoPath', text),
};
/**
 * The type `CheckKey[]` makes a misspelt error key fail at compile time.
 */
const photoGuard: CheckKey[] = [...connectionGuard, ...laserMotionGuard, 'LR_TAKE_PHOTO_FAIL'];
/**
 * Has no key for a lost connection. Entries that report one add it themselves, as "lr/calibV2Save"
 * does with 'COMMON_DISCONNECTED'.
 */
const motionGuard: CheckKey[] = ['COMMON_BUSY', 'LR_FOCUSING'];

// Calibrates where the red and the blue beam meet, on most models.
const beamEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    url: 'lr/calibGetPlan',
    description: 'Which calibration of the beams the current device needs; "v2" tells where its marks are',
    response: z.object({
      version: z.enum(['v1', 'v2']),
      v2: z
        .object({
          area: z.object({ width: z.number(), height: z.number() }),
          substeps: z.object({
            uv: z.object({ cross: point, marker: point }),
            blue: z.object({ cross: point, marker: point }),
          }),
        })
        .nullable(),
    }),
    method: 'calibGetPlan',
    guard: 'optional',
    shape: readPlan,
  }),
  callEndpoint({
    url: 'lr/calibResetToReady',
    begins: true,
    description: 'Brings the machine into position for the calibration of the beams',
    throws: ['LR_CALIB_RESET_FAIL', 'LR_MD_ENABLED', 'COMMON_DISCONNECTED', ...motionGuard],
    target: toCalibrate,
    method: 'calibResetToReady',
  }),
  callEndpoint({
    url: 'lr/calibStartEngraving',
    begins: true,
    description: 'Engraves the marks',
    throws: ['LR_CALIB_ENGRAVE_FAIL', 'LR_MD_ENABLED', ...connectionGuard, ...laserMotionGuard],
    target: toCalibrate,
    method: 'calibStartEngraving',
  }),
  callEndpoint({
    url: 'lr/calibCancelEngraving',
    description: 'Ends the engraving of the marks',
    target: toCancel('calibCancelEngraving', 'redBlueCalibration'),
    method: 'calibCancelEngraving',
  }),
  callEndpoint({
    url: 'lr/calibTakePhoto',
    description: 'Takes a photo of the marks and answers its full path',
    throws: photoGuard,
    method: 'calibTakePhoto',
    ...photo,
  }),
  callEndpoint({
    url: 'lr/calibAutoAlign',
    description: 'Finds the marks on the photo, in millimetres',
    throws: ['LR_CALIB_ALIGN_FAIL', 'COMMON_DISCONNECTED'],
    response: z.object({ redX: z.number(), redY: z.number(), blueX: z.number(), blueY: z.number() }),
    method: 'calibAutoAlign',
  }),
  callEndpoint({
    url: 'lr/calibSetOffset',
    begins: true,
    description: 'Stores how far each beam is off, in millimetres',
    throws: ['COMMON_BUSY'],
    request: z.object({ redX: z.number(), redY: z.number(), blueX: z.number(), blueY: z.number() }),
    target: toStore,
    method: 'calibSetOffset',
    // `args` answers the list of arguments. The brackets pass the four offsets as one object, not
    // as four numbers.
    args: (offsets) => [offsets],
  }),
  callEndpoint({
    url: 'lr/calibFinish',
    description: 'Ends the calibration',
    target: toStore,
    method: 'calibFinish',
  }),
  callEndpoint({
    url: 'lr/calibClear',
    description: 'Gives the calibration up: until new offsets are stored, those of before hold',
    method: 'calibClear',
  }),
];

/**
 * The plan names its substeps with the same two keys, so a key of `v2.substeps` can be sent back
 * here unchanged.
 */
const substep = z.object({ substep: z.enum(['uv', 'blue']) });

// The same with a photo for each beam, if the plan says "v2".
const secondBeamEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    url: 'lr/calibV2ResetToReady',
    begins: true,
    description: 'Brings the machine into position for the calibration of the beams',
    throws: ['LR_CALIB_RESET_FAIL', 'LR_MD_ENABLED', 'COMMON_DISCONNECTED', ...motionGuard],
    target: toCalibrate,
    method: 'calibV2ResetToReady',
  }),
  callEndpoint({
    url: 'lr/calibV2StartEngraving',
    begins: true,
    description: 'Engraves the marks',
    throws: ['LR_CALIB_ENGRAVE_FAIL', 'LR_MD_ENABLED', ...connectionGuard, ...laserMotionGuard],
    target: toCalibrate,
    method: 'calibV2StartEngraving',
  }),
  callEndpoint({
    url: 'lr/calibV2CancelEngraving',
    description: 'Ends the engraving of the marks',
    target: toCancel('calibV2CancelEngraving', 'redBlueCalibration'),
    method: 'calibV2CancelEngraving',
  }),
  callEndpoint({
    url: 'lr/calibV2TakePhoto',
    description: "Takes a photo of one beam's mark and answers its full path",
    throws: photoGuard,
    request: substep,
    method: 'calibV2TakePhoto',
    // The method takes the bare name: { substep: 'uv' } becomes calibV2TakePhoto('uv').
    args: (payload) => [payload.substep],
    ...photo,
  }),
  callEndpoint({
    url: 'lr/calibV2AutoAlign',
    description: "Finds one beam's mark on the photo, and how far it is off, in millimetres",
    throws: ['LR_CALIB_ALIGN_FAIL', 'COMMON_DISCONNECTED'],
    request: substep,
    response: z.object({ x: z.number(), y: z.number(), offsetX: z.number(), offsetY: z.number() }),
    method: 'calibV2AutoAlign',
    // Unwrapped as for the photo. Each call covers one beam, so a full run needs one for 'uv' and
    // one for 'blue'.
    args: (payload) => [payload.substep],
  }),
  callEndpoint({
    url: 'lr/calibV2Save',
    begins: true,
    description: 'Stores how far each beam is off, in millimetres',
    throws: ['COMMON_DISCONNECTED', ...motionGuard],
    request: z.object({ uv: point, blue: point }),
    target: toStore,
    method: 'calibV2Save',
    // Both beams travel in one object, such as { uv: { x: 0.1, y: 0 }, blue: { x: 0, y: 0.2 } }.
    // The schema demands both, so one beam can't be saved alone.
    args: (offsets) => [offsets],
  }),
  callEndpoint({
    url: 'lr/calibV2Finish',
    description: 'Ends the calibration',
    target: toStore,
    method: 'calibV2Finish',
  }),
  callEndpoint({
    url: 'lr/calibV2Clear',
    description: 'Gives the calibration up: until new offsets are stored, those of before hold',
    method: 'calibV2Clear',
  }),
];

/**
 * An unchecked view of the raw answer. The values stay `unknown`, so the compiler insists that
 * each goes through a reader before it is used as a number.
 */
interface Plan {
  version?: unknown;
  v2?: { area: unknown; substeps: Record<'uv' | 'blue', { cross: unknown; marker: unknown }> } | null;
}

/**
 * Answers 'v1' for whatever is not a full 'v2' plan, so `v2` is non-null exactly when `version` is
 * 'v2'. The schema doesn't express that link; it rests on this function. It has to stay a function
 * declaration: the list above refers to it while the module loads, when a `const` down here would
 * not be initialised yet.
 */
function readPlan(answer: unknown) {
  // The cast checks nothing at run time. The empty object lets a null or undefined answer be
  // destructured and end up as 'v1'.
  const { version, v2 } = (answer ?? {}) as Plan;
  // { version: 'v2', v2: null } gives { version: 'v1', v2: null }, and so does a version that
  // isn't known here.
  if (version !== 'v2' || !v2) return { version: 'v1' as const, v2: null };
  // Mirrors the nesting of the response schema: a substep holds `cross` and `marker`, and each of
  // them is a point with `x` and `y`.
  const readSubstep = record({ cross: readPoint, marker: readPoint });
  return {
    version: 'v2' as const,
    v2: {
      area: record({ width: number, height: number })(v2.area),
      substeps: record({ uv: readSubstep, blue: readSubstep })(v2.substeps),
    },
  };
}

/**
 * Each entry sets `guard: 'none'`, which most beam entries leave out; a new entry without it would
 * get the default of `callEndpoint`. The job runs from homing and moving the head to engraving a
 * row of squares, after which the number of the sharpest is stored.
 */
const focusEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    url: 'lr/focusReset',
    begins: true,
    description: 'Homes the Z axis; `success` tells whether it worked',
    throws: ['COMMON_BUSY', 'LR_MD_ENABLED'],
    response: z.object({ success: z.boolean() }),
    target: toCalibrate,
    method: 'focusReset',
    shape: wrapped('success', flag),
    guard: 'none',
  }),
  callEndpoint({
    url: 'lr/focusMoveZ',
    begins: true,
    description: 'Moves the head to a height above the bed, in millimetres',
    throws: ['LR_FOCUS_FAIL', ...motionGuard],
    request: z.object({ distance: z.number() }),
    target: toCalibrate,
    method: 'focusMoveZ',
    // Just the number goes on: { distance: 12 } becomes focusMoveZ(12).
    args: ({ distance }) => [distance],
    guard: 'none',
  }),
  callEndpoint({
    url: 'lr/focusWalkBorder',
    description: 'Starts framing the calibration program; the next call ends it',
    // The same URL starts and ends the framing, so a fixed `begins: true` would be wrong for every
    // second call. The decision is made here instead, from what the machine is doing now.
    target() {
      const laser = toToggle();
      // Checked just when the call would start a frame. A call that ends one has to get through
      // even if it was held up, or the laser would go on framing. A machine without `frame` counts
      // as not framing.
      if (!laser.frame?.isRunning) assertNotHeld(undefined);
      return laser;
    },
    method: 'focusWalkBorder',
    guard: 'none',
  }),
  callEndpoint({
    url: 'lr/focusUploadGcode',
    begins: true,
    description: 'Uploads the focus calibration and starts engraving it; thicknesses in millimetres',
    throws: ['LR_CALIB_ENGRAVE_FAIL', 'COMMON_BUSY', 'LR_MD_ENABLED'],
    request: z.object({ power: z.number(), platformThickness: z.number(), thickness: z.number() }),
    target: toCalibrate,
    method: 'focusUploadGcode',
    // The settings go as one object, unlike the single number of "lr/focusMoveZ".
    args: (settings) => [settings],
    guard: 'none',
  }),
  callEndpoint({
    url: 'lr/focusSaveZCompensate',
    description: 'Stores the number of the sharpest square and answers the compensation in use',
    throws: ['COMMON_OPERATION_FAIL'],
    request: z.object({ selected: z.number() }),
    response: z.object({ compensation: z.number() }),
    target: toStore,
    method: 'focusSaveZCompensate',
    // `selected` is the number of a square, not a length. The method turns it into the
    // compensation, and a bare answer of 0.5 becomes { compensation: 0.5 }.
    args: ({ selected }) => [selected],
    shape: wrapped('compensation', number),
    guard: 'none',
  }),
  callEndpoint({
    url: 'lr/focusCancel',
    description: 'Cancels the calibration job',
    throws: ['COMMON_OPERATION_FAIL'],
    target: toCancel('focusCancel', 'focusCalibration'),
    method: 'focusCancel',
    guard: 'none',
  }),
];

// Calibrates the camera so that it sees all heights alike. The steps are in the order in which they are called. The last two
// are the choices that follow the preview.
const consistencyEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    url: 'lr/consistencyZReset',
    begins: true,
    description: 'Homes the Z axis; `success` tells whether it worked',
    throws: ['COMMON_OPERATION_FAIL'],
    response: z.object({ success: z.boolean() }),
    method: 'consistencyZReset',
    shape: wrapped('success', flag),
    guard: 'none',
  }),
  callEndpoint({
    url: 'lr/consistencyCapture',
    description: 'Takes and corrects the photo and answers its full path',
    throws: photoGuard,
    method: 'consistencyCapture',
    guard: 'none',
    ...photo,
  }),
  callEndpoint({
    url: 'lr/consistencyRunAlgo',
    description: 'Computes the correction and answers the full path of its preview',
    throws: ['COMMON_OPERATION_FAIL'],
    response: z.object({ success: z.boolean(), code: z.number(), previewPath: z.string() }),
    method: 'consistencyRunAlgo',
    shape: record({ success: () => true, code: () => 0, previewPath: text }),
    guard: 'none',
  }),
  callEndpoint({
    url: 'lr/consistencySyncToCloud',
    description: 'Takes the correction into use and saves it in the cloud',
    throws: ['COMMON_OPERATION_FAIL'],
    method: 'consistencySyncToCloud',
    guard: 'none',
  }),
  callEndpoint({
    url: 'lr/consistencyDiscardTmp',
    description: 'Drops the correction; the one in use stays',
    method: 'consistencyDiscardTmp',
    guard: 'none',
  }),
];

/** The wizards of the laser family: beams, focus and camera. */
export const laserCalibrationEndpoints: BridgeEndpoint[] = [
  ...beamEndpoints,
  ...secondBeamEndpoints,
  ...focusEndpoints,
  ...consistencyEndpoints,
];
