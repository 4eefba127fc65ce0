/*
 * Lets the native screens run an LR310 or LR350: its switches, homing and focus, framing, and
 * sending and ending jobs. The urls say "lr310/" for both models. The switches go through the
 * `deviceSettings` of the current extension; most other entries give a method path such as
 * "focus.isHomed" and leave the choice of the object to `callEndpoint`. Calls that end or pause a
 * job find their machine with `requireExtToStop` instead, limited to these models. Two small
 * factories, `switchEndpoint` and `commandEndpoint`, keep the repeated entries alike.
 */
import * as z from 'zod';
import { BusinessError } from '@/common/business-error';
import type { Ext } from '@/ext-framework/contract/ext';
import { requireExt, requireExtToStop } from '@/main/device-src-bridge/core/device-access';
import { callEndpoint, workEndpoint } from '../core/call';
import type { BridgeEndpoint } from '../core/registry';
import { optionalName } from '../core/schemas';
import { optionalFlag, optionalNumber, optionalText, record, wrapped } from '../core/shapes';
import { estimateSeconds } from './estimate';

// The Sablo and the Sablo Mini have no page here: the native screens create the programs and control the machine.

const UPLOAD_TIMEOUT = 600_000;

/**
 * Runs anew for each call, because the current device can change between two calls.
 */
function settingsOfCurrent(): object {
  // `Ext` does not declare the member, so the cast adds it as optional. The current device may be
  // of another model, and the test below must stay.
  const { deviceSettings } = requireExt() as Ext & { deviceSettings?: object };
  if (deviceSettings) return deviceSettings;
  throw new BusinessError(
    'LR310_DEVICE_NOT_CONNECTED',
    'ext.deviceSettings is undefined on current device (active ext is not a LR310/LR350 ext, or not assembled yet)',
  );
}

/**
 * The optional readers keep a switch that is not known apart from one that is off.
 * `gapCheckWithKey` and `purifierTimeout` can only be read here; no entry below sets them.
 */
const settings = record({
  flameAlarm: optionalFlag,
  stopMove: optionalFlag,
  beepEnable: optionalFlag,
  irPreheat: optionalFlag,
  gapCheck: optionalFlag,
  gapCheckWithKey: optionalFlag,
  purifierTimeout: optionalNumber,
});

/**
 * `name` decides both which switch is set and whether a delayed call counts as a beginning.
 * "lr310/setGapCheck" with false gives `begins` true and is held back after a sleep of the phone;
 * with true it is not, and neither is the beeper with either value.
 */
const switchEndpoint = (url: string, name: string, description: string): BridgeEndpoint =>
  callEndpoint({
    url,
    // The lid's check can be switched off during a job. By the time a delayed call arrives, that may be somebody else's.
    begins: ({ value }) => name === 'gapCheck' && !value,
    description,
    request: z.object({ value: z.boolean() }),
    target: settingsOfCurrent,
    method: 'setSwitch',
    // All five switches share one method, told apart by the first argument. The name is a plain
    // string that the compiler does not compare with the fields of `settings`, so a new one must
    // be spelled alike in both places.
    args: ({ value }) => [name, value],
  });

/**
 * An empty program is refused before anything reaches the machine. `loop` stays undefined when it
 * is left out.
 */
const frame = z.object({ gcode: z.string().min(1), loop: z.boolean().optional() });

/** A command to the machine itself that returns nothing. */
const commandEndpoint = (url: string, method: string, description: string): BridgeEndpoint =>
  callEndpoint({ url, description, method, guard: 'none' });

/**
 * Used in two ways: as the target's limit in `stopped`, and as the `models` field of the entries
 * that end a frame or a job.
 */
const models = ['LR310', 'LR350'];
/**
 * A function, so the machine is looked up when the stop is asked for and not when the list is
 * built.
 */
const stopped = () => requireExtToStop(...models);

export const sabloEndpoints: BridgeEndpoint[] = [
  switchEndpoint('lr310/setFlameAlarm', 'flameAlarm', 'Switches the flame alarm'),
  switchEndpoint('lr310/setStopMove', 'stopMove', 'Whether the machine stops when it is moved'),
  switchEndpoint('lr310/setBeepEnable', 'beepEnable', 'Switches the beeper'),
  switchEndpoint('lr310/setEnablePreheat', 'irPreheat', 'Whether the infrared laser is warmed up'),
  switchEndpoint('lr310/setGapCheck', 'gapCheck', 'Whether the machine stops when its lid opens'),
  callEndpoint({
    url: 'lr310/refreshConfigs',
    description: 'The switches as the machine has them; a field that is not known is left out',
    response: z.object({
      flameAlarm: z.boolean().optional(),
      stopMove: z.boolean().optional(),
      beepEnable: z.boolean().optional(),
      irPreheat: z.boolean().optional(),
      gapCheck: z.boolean().optional(),
      gapCheckWithKey: z.boolean().optional(),
      purifierTimeout: z.number().optional(),
    }),
    target: settingsOfCurrent,
    method: 'getSettings',
    shape: settings,
  }),
  commandEndpoint('lr310/refreshDeviceInfo', 'initDeviceInfo', 'Reads everything from the machine anew'),

  callEndpoint({
    url: 'lr310/isHomed',
    description: 'Whether the machine knows where its head stands',
    response: z.object({ homed: z.boolean() }),
    method: 'focus.isHomed',
    guard: 'none',
    shape: wrapped('homed', Boolean),
  }),
  callEndpoint({
    url: 'lr310/initOrigin',
    begins: true,
    description: 'Begins homing; its end comes as a push',
    method: 'focus.initOrigin',
    guard: 'none',
  }),
  callEndpoint({
    url: 'lr310/setThickness',
    begins: true,
    description: 'Focuses on material of this thickness, in mm; answers when the head has arrived',
    request: z.object({ thickness: z.number() }),
    method: 'focus.focusToThickness',
    guard: 'none',
    args: ({ thickness }) => [thickness],
  }),

  callEndpoint({
    url: 'lr310/startWalkBorder',
    job: 'frames',
    description: 'Frames with a program',
    request: frame,
    method: 'processingJob.startWalkBorder',
    guard: 'none',
    // One object here, but two arguments for the replacement below. From gcode "G1X9" and loop
    // true this makes [{ gcode: "G1X9", loop: true }].
    args: ({ gcode, loop }) => [{ gcode, loop }],
  }),
  callEndpoint({
    url: 'lr310/replaceWalkBorder',
    begins: true,
    description: 'Puts another program in the place of the one that frames',
    request: frame,
    method: 'frame.replace',
    guard: 'none',
    // The program stands alone and the options follow: the same request becomes ["G1X9", { loop:
    // true }]. The two forms cannot be exchanged, although the request schema is shared.
    args: ({ gcode, loop }) => [gcode, { loop }],
  }),
  callEndpoint({
    url: 'lr310/stopWalkBorder',
    job: 'ends frame',
    models,
    description: 'Ends framing',
    method: 'deviceCommandPort.stopWalkBorder',
    guard: 'none',
  }),
  callEndpoint({
    url: 'lr310/cancelProcessing',
    job: 'ends job',
    models,
    description: 'Ends the job, also one that is on its way or waits',
    target: stopped,
    method: 'deviceCommandPort.cancelProcessing',
    guard: 'none',
  }),
  callEndpoint({
    url: 'lr310/pauseProcessing',
    description: 'Pauses the job',
    target: stopped,
    method: 'deviceCommandPort.pauseProcessing',
    guard: 'none',
  }),

  workEndpoint({
    url: 'lr310/getEstimatedTime',
    description: 'How long a program takes, in whole seconds; null when nobody can tell',
    request: z.object({ gcodePath: z.string().optional() }),
    response: z.object({ seconds: z.number().nullable() }),
    // There is no shape for this entry, so `estimateSeconds` itself has to return an object with
    // `seconds`.
    run: ({ gcodePath }) => estimateSeconds(gcodePath),
  }),
  callEndpoint({
    url: 'lr310/checkUpload',
    description: 'What an upload would be refused for',
    request: z.object({ ignoredKeys: z.array(z.string()).optional() }),
    response: z.object({
      success: z.boolean(),
      failedKey: z.string().optional(),
      code: z.string().optional(),
    }),
    method: 'processingJob.precheckUpload',
    guard: 'none',
    // The keys are wrapped in an options object, which is passed even when no keys are given.
    // `Boolean` makes a missing `success` false, so an incomplete answer counts as a refusal.
    args: ({ ignoredKeys }) => [{ ignoredKeys }],
    shape: record({ success: Boolean, failedKey: optionalText, code: optionalText }),
  }),
  callEndpoint({
    url: 'lr310/uploadGcode',
    job: 'sends',
    description: 'Sends the machine a program that the native side has written',
    timeoutMs: UPLOAD_TIMEOUT,
    request: z.object({
      gcodePath: z.string(),
      /** The id of the new job. If it is missing, one is created. */
      taskId: optionalName,
      autoStart: z.boolean().optional(),
      ignoredKeys: z.array(z.string()).optional(),
    }),
    response: z.object({ success: z.boolean(), failedKey: z.string().optional() }),
    method: 'processingJob.uploadJob',
    guard: 'none',
    // The request goes on unchanged as one object, so renaming a field of the schema also renames
    // what `uploadJob` receives.
    args: (job) => [job],
    shape: record({ success: Boolean, failedKey: optionalText }),
  }),
];
