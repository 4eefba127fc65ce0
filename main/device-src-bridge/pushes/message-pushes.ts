/*
 * Maps the types of extension messages to the pushes that forward them to the native side. Most
 * entries are built here from a name, a domain, a description and a few fields, through the two
 * helpers event and state. Others reuse a push declared elsewhere: the cm420 messages take theirs
 * from cm420Pushes, and 'ext:processing:state' shares devicePushes.processingState with the
 * processing-state bridge. The map is partial, so a lookup has to allow for a type without a push;
 * the types in SILENT_MESSAGES have none on purpose. native-side.ts loads this module together
 * with device-pushes.ts and hands both to the callbacks of tellNative.
 */
import * as z from 'zod';
import type { ExtMessageType } from '@/ext-framework/contract/ext-messages';
import { defineEvent, defineState } from '@/main/device-src-bridge/core/notifications';
import { cm420Pushes } from './cm420-pushes';
import { devicePushes } from './device-pushes';

/**
 * With `never` as its parameter, this type accepts publishers of every payload, so that they fit
 * into one map. The price is that a caller must cast the payload, and the compiler can't tell
 * whether it belongs to the message type. The result may be undefined instead of a promise.
 */
type Publish = (payload: never) => Promise<void> | undefined;

/**
 * One schema instance serves many fields. That works because Zod schemas are immutable:
 * text.optional() returns a new schema and leaves this one required. An empty string matches too.
 */
const text = z.string();
/**
 * NaN doesn't match. Where a number can be absent, the field has to say how: percent is optional
 * and may be left out, while targetTempC is nullable, so it must be present but may be null.
 */
const number = z.number();
/**
 * Spread into the fields of messages that name their machine by instance id. Other messages use
 * deviceId or snCode instead, so a reader can't count on one common key.
 */
const device = { instanceId: text };
/**
 * Result of a task in a guide that has several: op tells which one has ended. The code may be
 * missing, whether the task succeeded or not.
 */
const outcome = { op: text, success: z.boolean(), code: text.optional() };
/**
 * Unlike in outcome, the error code may be text or a number, so a reader has to handle both.
 */
const calibration = { success: z.boolean(), errorCode: z.union([text, number]).optional() };

/**
 * Takes the kind of push first and returns a function that declares pushes of that kind. The
 * object is loose: the listed fields are checked, while further ones pass through unchanged.
 * Fields default to an empty shape, so an entry without any, such as 'ext:headTemp:state', accepts
 * every object. The cast is needed because the exact payload type is given up for the common
 * Publish type.
 */
const declareWith =
  (define: typeof defineEvent | typeof defineState) =>
  (name: string, domain: string, description: string, fields: z.ZodRawShape = {}): Publish =>
    define({ name, domain, description, payload: z.looseObject(fields) }) as Publish;
/**
 * For things that happen at one moment, such as an alarm, a toast or the result of a calibration.
 */
const event = declareWith(defineEvent);
/**
 * For values that replace each other, such as a progress, a temperature or the current step of a
 * calibration.
 */
const state = declareWith(defineState);

/** Messages that only the page itself needs. */
export const SILENT_MESSAGES: readonly ExtMessageType[] = [
  'ext:processing:step',
  'ext:processing:time',
  'ext:processing:upload-progress',
];

/** The push that forwards each kind of extension message to the native side. */
export const messagePushes: Partial<Record<ExtMessageType, Publish>> = {
  'ext:update:firmware': state('firmwareUpdate', 'common', 'Progress of a firmware update', {
    progress: number,
    totalCount: number,
    currentCount: number,
  }),
  'ext:device:alarm': event('deviceAlarm', 'common', 'A device raises an alarm, or takes it back', {
    deviceId: text,
    deviceCode: text,
    deviceName: text,
    title: text,
    message: text,
    level: z.enum(['warning', 'error', 'fatal']),
    ignore: z.boolean(),
    code: text,
    useNativeI18n: z.boolean(),
  }),
  'ext:native:toast': event('nativeToast', 'common', 'A toast to show over the native screens', {
    text,
    type: z.enum(['warning', 'error']),
  }),
  'ext:need:calibration': event('needCalibration', 'lr', 'The device must be calibrated first', {
    type: text,
  }),
  'ext:takePhoto:progress': state('takePhotoProgress', 'common', 'Progress of a picture of the work area', {
    ...device,
    phase: text,
    percent: number.optional(),
  }),
  'ext:laserHead:z': state('fennowmLaserHeadZ', 'fennowm', 'Height of the laser head, in millimetres', {
    z: number,
    thickness: number,
  }),
  'ext:lr310:originInitStatus': state('lr310OriginInitStatus', 'lr310', 'Whether the machine is homed', {
    ...device,
    state: z.enum(['homing', 'homed', 'notHomed']),
    atBase: z.literal(false).optional(),
  }),
  'ext:md:safetyAlert': event('mdSafetyAlert', 'lr', 'The safety key switch has stopped the machine', {
    kind: text,
    deviceId: text,
    deviceName: text,
  }),
  'ext:md:startError': event('mdStartError', 'lr', 'The safety key switch refuses a start', { code: text }),
  'ext:powerDown:resume': event('pvPowerDownResume', 'pv', 'A job that a power loss cut off can go on', {
    deviceId: text,
    deviceCode: text,
    deviceName: text,
    taskId: text,
    taskName: text,
    isRollMaterial: z.boolean(),
    powerDownPass: number,
    powerDownFinishDotCurPass: number,
  }),
  'ext:headTemp:state': state('headTempState', 'pv', 'State of the print heads’ cooling'),
  'ext:headTemp:temp': state('headTemp', 'pv', 'Temperatures of the print heads', { snCode: text }),
  'ext:headTemp:coolingResult': event('headCoolingResult', 'pv', 'The cooling has ended by itself', {
    reason: text,
    snCode: text,
    targetTempC: number.nullable(),
    durationMs: number,
  }),
  'ext:device:wifiIdentity': event('wifiIdentity', 'common', 'Who the device is on the network', {
    ...device,
    deviceCode: text,
    snCode: text,
    mac: text,
    ip: text,
  }),
  'ext:calibration:state': state('calibrationState', 'dt', 'Step of the film printer’s calibration', {
    ...device,
    sessionId: text,
    action: text,
  }),
  'ext:calibration:result': event('calibrationResult', 'dt', 'End of the film printer’s calibration', {
    ...device,
    sessionId: text,
    result: z.enum(['success', 'fail', 'cancelled']),
  }),
  'ext:inkGuide:state': state('inkGuideState', 'pv', 'Step of the ink guide', { op: text, phase: text }),
  'ext:inkGuide:result': event('inkGuideResult', 'pv', 'End of a task of the ink guide', outcome),
  'ext:initCali:state': state('initCaliState', 'pv', 'Step of the initial calibration', { phase: text }),
  'ext:initCali:result': event('initCaliResult', 'pv', 'End of the initial calibration', calibration),
  'ext:scanAlign:state': state('scanAlignState', 'pv', 'Step of the scan alignment', { step: text }),
  'ext:scanAlign:result': event('scanAlignResult', 'pv', 'End of the scan alignment', calibration),
  'ext:cisScan:step': state('cisScanStep', 'pv', 'Step of the contact-image scan', {
    step: text,
    scanMode: text.optional(),
  }),
  'ext:printCali:state': state('printCaliState', 'pv', 'Step of the print calibration', { phase: text }),
  'ext:printCali:result': event('printCaliResult', 'pv', 'End of a task of the print calibration', outcome),
  'ext:onboarding:auto': event('onboardingAuto', 'pv', 'The device is new: its guided set-up begins'),
  'ext:vacuumCalib:stateChanged': state('vacuumCalibrationState', 'ew', 'Step of the vacuum calibration'),
  'ext:vacuumCalib:result': event('vacuumCalibrationResult', 'ew', 'End of the vacuum calibration', {
    data: number,
    distance: number.optional(),
  }),
  'ext:ew550:fontProgress': state('ewFontProgress', 'ew', 'Progress of the glyphs that a device lacks'),
  'ext:processing:state': devicePushes.processingState,
  'ext:cm420:resetState': cm420Pushes.resetState,
  'ext:cm420:cameraCaptureProgress': cm420Pushes.cameraCaptureProgress,
  'ext:cm420:printerInfo': cm420Pushes.printerInfo,
  'ext:cm420:processHeadMissing': cm420Pushes.processHeadMissing,
  'ext:cm420:lidClosed': cm420Pushes.lidClosed,
  'ext:cm420:laserHeadInfo': cm420Pushes.laserHeadInfo,
  'ext:cm420:ringDetectHint': cm420Pushes.ringDetectHint,
  'ext:cm420:processThickness': cm420Pushes.processThickness,
};
