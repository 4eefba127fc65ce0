/*
 * Gives extension messages their type ids and ties each id to the shape of its payload.
 * `ExtMessageType` is the only thing here that exists at run time; the rest guides the compiler. A
 * sender puts one of the ids into `ExtMessage.eventType`, and `ExtMessagePayload` looks that id up
 * in `ExtMessagePayloads` to type the data beside it. The whole envelope then travels as the
 * single argument of the emitter's `EXTENSION_MESSAGE` event. A new message therefore needs an id
 * first, and an entry in the payload map if its fields are to be checked.
 */
import type { ValueOf } from '@/common/value-set';
import type { ProcessingStateSnapshot } from './processing-state';

/** Messages of an extension to the native screens. The host passes each payload on by its type. */
export const ExtMessageType = {
  EXT_UPDATE_FIRMWARE: 'ext:update:firmware',
  EXT_DEVICE_ALARM: 'ext:device:alarm',
  EXT_DEVICE_ERROR: 'ext:device:error',
  EXT_NEED_CALIBRATION: 'ext:need:calibration',
  EXT_VACUUM_CALIB_STATE_CHANGED: 'ext:vacuumCalib:stateChanged',
  EXT_VACUUM_CALIB_RESULT: 'ext:vacuumCalib:result',
  EXT_CALIBRATION_STATE: 'ext:calibration:state',
  EXT_CALIBRATION_RESULT: 'ext:calibration:result',
  EXT_POWER_DOWN_RESUME: 'ext:powerDown:resume',
  EXT_HEAD_TEMP_STATE: 'ext:headTemp:state',
  EXT_HEAD_TEMP: 'ext:headTemp:temp',
  EXT_HEAD_COOLING_RESULT: 'ext:headTemp:coolingResult',
  EXT_INK_GUIDE_STATE: 'ext:inkGuide:state',
  EXT_INK_GUIDE_RESULT: 'ext:inkGuide:result',
  EXT_INIT_CALI_STATE: 'ext:initCali:state',
  EXT_INIT_CALI_RESULT: 'ext:initCali:result',
  EXT_SCAN_ALIGN_STATE: 'ext:scanAlign:state',
  EXT_SCAN_ALIGN_RESULT: 'ext:scanAlign:result',
  EXT_CIS_SCAN_STEP: 'ext:cisScan:step',
  EXT_ONBOARDING_AUTO: 'ext:onboarding:auto',
  EXT_PRINT_CALI_STATE: 'ext:printCali:state',
  EXT_PRINT_CALI_RESULT: 'ext:printCali:result',
  EXT_NATIVE_TOAST: 'ext:native:toast',
  EXT_TAKE_PHOTO_PROGRESS: 'ext:takePhoto:progress',
  EXT_CM420_RESET_STATE: 'ext:cm420:resetState',
  EXT_CM420_CAMERA_CAPTURE_PROGRESS: 'ext:cm420:cameraCaptureProgress',
  EXT_CM420_PRINTER_INFO: 'ext:cm420:printerInfo',
  EXT_CM420_PROCESS_HEAD_MISSING: 'ext:cm420:processHeadMissing',
  EXT_CM420_LID_CLOSED: 'ext:cm420:lidClosed',
  EXT_CM420_LASER_HEAD_INFO: 'ext:cm420:laserHeadInfo',
  EXT_CM420_RING_DETECT_HINT: 'ext:cm420:ringDetectHint',
  EXT_CM420_PROCESS_THICKNESS: 'ext:cm420:processThickness',
  EXT_LASER_HEAD_Z: 'ext:laserHead:z',
  EXT_LR310_ORIGIN_INIT_STATUS: 'ext:lr310:originInitStatus',
  EXT_MD_SAFETY_ALERT: 'ext:md:safetyAlert',
  EXT_MD_START_ERROR: 'ext:md:startError',
  EXT_PROCESSING_STATE_CHANGE: 'ext:processing:state',
  EXT_PROCESSING_UPLOAD_PROGRESS: 'ext:processing:upload-progress',
  EXT_PROCESSING_STEP_CHANGE: 'ext:processing:step',
  EXT_PROCESSING_TIME_CHANGE: 'ext:processing:time',
  EXT_WIFI_IDENTITY: 'ext:device:wifiIdentity',
  EXT_EW_FONT_PROGRESS: 'ext:ew550:fontProgress',
} as const;
/**
 * Covers the texts such as 'ext:device:alarm', not the key names. It depends on `as const` above:
 * without that the values would widen to `string`, and the payload lookup would no longer find
 * their shapes.
 */
export type ExtMessageType = ValueOf<typeof ExtMessageType>;

/** The payload of "EXTENSION_MESSAGE". */
export interface ExtMessage<T extends ExtMessageType = ExtMessageType> {
  /**
   * Name the type argument to get a checked payload: `ExtMessage<'ext:md:startError'>` carries `{
   * code: string }`. With the default argument this is one type and no union of pairs, so
   * comparing `eventType` doesn't narrow `payload`, and even an empty object passes for any id.
   */
  eventType: T;
  /** Milliseconds since the epoch. */
  timestamp: number;
  /** Id of the emitting extension. */
  source: string;
  /**
   * Optional for every id, also for those with a listed shape, so a receiver has to cope with its
   * absence.
   */
  payload?: ExtMessagePayload<T>;
}

/** The payload of a message type; the types not listed below carry a record of their model's own. */
export type ExtMessagePayload<T extends ExtMessageType> = T extends keyof ExtMessagePayloads
  ? ExtMessagePayloads[T]
  : object;

/**
 * The keys must repeat the values of `ExtMessageType` letter by letter. Nothing checks this: if an
 * id changes in one place only, its payload silently falls back to `object`.
 */
export interface ExtMessagePayloads {
  'ext:update:firmware': {
    status: unknown;
    progress: number;
    totalCount: number;
    currentCount: number;
    step?: unknown;
    error?: unknown;
  };
  'ext:device:alarm': DeviceAlarm;
  'ext:need:calibration': { type: 'redBlue'; firstCalibration: true };
  'ext:vacuumCalib:result': { data: number; distance?: number; reason?: unknown };
  'ext:calibration:state': {
    sessionId: string;
    instanceId: string;
    action: string;
    camSubStatus: string;
    nozzSubStatus: string;
    headSubStatus: string;
    calibErrorCode: string | number | null;
  };
  'ext:calibration:result': {
    sessionId: string;
    instanceId: string;
    result: 'success' | 'fail' | 'cancelled';
    /**
     * Required but nullable, like `errorCode`: a sender has to write null instead of leaving it
     * out. The type doesn't tie either of them to `result`.
     */
    failedType: string | null;
    errorCode: string | number | null;
  };
  'ext:powerDown:resume': {
    deviceId: string;
    deviceCode: string;
    deviceName: string;
    taskId: string;
    taskName: string;
    isRollMaterial: boolean;
    powerDownPass: number;
    powerDownFinishDotCurPass: number;
  };
  'ext:headTemp:temp': { snCode: string; heads: unknown };
  'ext:headTemp:coolingResult': {
    reason: string;
    snCode: string;
    targetTempC: number | null;
    durationMs: number;
    heads: unknown;
  };
  'ext:inkGuide:state': { op: string; phase: string };
  'ext:inkGuide:result': OperationResult;
  'ext:cisScan:step': { step: string; scanMode?: string };
  'ext:printCali:state': { phase: string };
  'ext:printCali:result': OperationResult;
  'ext:native:toast': { text: string; type: 'warning' | 'error' };
  'ext:takePhoto:progress': { instanceId: string; phase: string; percent?: number };
  'ext:cm420:resetState': { instanceId: string; resetting: boolean };
  'ext:cm420:cameraCaptureProgress': { scene: 'stitch'; percent: number; current: number; total: number };
  'ext:cm420:printerInfo': { instanceId: string; printerInfo: object };
  'ext:cm420:processHeadMissing': { instanceId: string };
  'ext:cm420:lidClosed': { instanceId: string };
  'ext:cm420:laserHeadInfo': { instanceId: string; type: string; manufacture: string; sn: string };
  'ext:cm420:ringDetectHint': { positions: unknown[]; imgPath: string };
  'ext:cm420:processThickness': { instanceId: string; thickness: number };
  'ext:laserHead:z': { z: number; thickness: number };
  'ext:lr310:originInitStatus': {
    instanceId: string;
    /**
     * Compare `atBase` with `false` and don't negate it: for `{ state: 'homed' }` without the
     * field, `!atBase` is true as well, although nothing was said about being away from the base.
     */
    state: 'homing' | 'homed' | 'notHomed';
    /** Only set when the machine has homed away from the base height. */
    atBase?: false;
  };
  'ext:md:safetyAlert': { kind: string; deviceId: string; deviceName: string };
  'ext:md:startError': { code: string };
  'ext:processing:state': ProcessingStateSnapshot;
  'ext:processing:upload-progress': { instanceId: string; progress: number; taskId: string; stage: string };
  'ext:processing:step': { instanceId: string; stage: string; taskId: string };
  'ext:processing:time': { instanceId: string; elapsedTimeMs: number; taskId: string };
  'ext:device:wifiIdentity': {
    instanceId: string;
    deviceCode: string;
    snCode: string;
    mac: string;
    ip: string;
  };
}

/**
 * Testing `success` narrows the type, so `code` can be read only after a failure, and a failure
 * can't be built without one.
 */
type OperationResult = { op: string; success: true } | { op: string; success: false; code: string };

export type AlarmLevel = 'warning' | 'error' | 'fatal';

/**
 * Unlike in `DeviceException`, the title and the text are required here, so they must be filled in
 * before the alarm is sent.
 */
export interface DeviceAlarm {
  deviceId: string;
  /** The extension id. */
  deviceCode: string;
  deviceName: string;
  title: string;
  message: string;
  level: AlarmLevel;
  ignore: boolean;
  code: string;
  cola?: unknown;
  useNativeI18n: boolean;
  originData: { errorInfo: unknown };
  type?: string;
}
