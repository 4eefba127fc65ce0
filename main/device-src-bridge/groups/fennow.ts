/*
 * Declares the calls that drive one machine model: moving and focusing its head, running jobs,
 * upkeep and settings. A plain row names a method of the extension, with a request schema, `args`
 * that turn the payload into the method's arguments, and a `shape` that turns the result into the
 * response. Where one method call is not enough, a `workEndpoint` looks up the extension and does
 * the steps itself. Several rows pass their failures through `mapFennowMaxError`, which swaps them
 * for coded errors and also pushes a notice when the head must be homed. The module keeps no state
 * between calls; what it needs to know of the machine it reads from the extension each time.
 */
import * as z from 'zod';
import { BusinessError } from '@/common/business-error';
import type { Ext } from '@/ext-framework/contract/ext';
import { findMethod, requireExt, requireExtToStop } from '@/main/device-src-bridge/core/device-access';
import { endpointOf, workEndpoint } from '../core/call';
import { checkCodeOf } from '../core/errors';
import { NEED_RESET_REASONS, pushNeedReset, toNeedResetReason } from '../core/need-reset';
import type { BridgeEndpoint } from '../core/registry';
import { nameRunningUpdate } from '../core/running-update';
import { anyValue } from '../core/schemas';
import { flag, number, numberOrNull, record, wrapped } from '../core/shapes';
import { estimateSeconds } from './estimate';

// The Fennow Max: its head can be exchanged, measures the material and is calibrated from the phone.

const MODEL = 'FennowMax';
const fennowEndpoint = endpointOf(MODEL);

type Point = { x: number; y: number };
const point = z.object({ x: z.number(), y: z.number() });
/**
 * The outer array is the argument list: the method gets one object, not two numbers. Measuring and
 * both moves share it, so a change here reaches all three.
 */
const pointArgs = ({ x, y }: Point) => [{ x, y }];

/** These endpoints expect a Fennow Max. On another machine a missing method is a type error. */
export function operationOf(ext: Ext, name: string) {
  const operation = findMethod(ext, name);
  if (!operation) throw new TypeError(`${name} is not a function`);
  return operation;
}

/**
 * Returns the error to throw and throws nothing itself, so callers outside an endpoint row must
 * write `throw mapFennowMaxError(...)`. An error without a check code comes back as the same
 * object.
 */
export function mapFennowMaxError(error: unknown, target: object): unknown {
  const ext = target as Ext;
  const code = checkCodeOf(ext, error);
  if (!code) return error;
  const { message } = error as { message?: unknown };
  if (code === 'FENNOWM_NEED_RESET') {
    // The reason is read from the device's state at this moment, not from the error. If it is not
    // a known one, the spread adds nothing and the push carries `resetInterrupt` alone.
    const reason = toNeedResetReason(ext.deviceInfo.resetInterruptReason);
    // Not awaited, so the caller gets its error without waiting for the push. Both go out: the
    // push tells that homing is due, the error ends the call.
    void pushNeedReset({ resetInterrupt: true, ...(reason && { reason }) });
  }
  // The code stands in for a message that is missing or not a string, so the new error always has
  // a text.
  return new BusinessError(code, typeof message === 'string' ? message : code);
}

/** A command that returns nothing. */
const command = (url: string, method: string, description: string) =>
  fennowEndpoint({ url, method, description, guard: 'none' });

/**
 * Builds a row for a method with a single argument. The schema given as `value` is the only check
 * of range or type made here, so limits belong in it.
 */
const setter = <T extends z.ZodType>(url: string, method: string, value: T, description: string) =>
  fennowEndpoint({
    url,
    method,
    description,
    guard: 'none',
    request: z.object({ value }),
    // `{ value: 40 }` for the fill light becomes `setFillLight(40)`. The cast is there because the
    // payload's type still depends on the open type parameter `T`.
    args: (payload) => [(payload as { value: unknown }).value],
  });

/**
 * Measuring, automatic focusing and the checked move carry `mapFennowMaxError`, so a refusal that
 * asks for homing also sends the push. The unchecked move and focusing by hand do not name that
 * mapper.
 */
const headEndpoints: BridgeEndpoint[] = [
  fennowEndpoint({
    url: 'fennowm/autoFocus',
    begins: true,
    description: 'Measures the material below the head and focuses on it; null when that is going on already',
    response: z.object({ thickness: z.number().nullable() }),
    method: 'autoFocus',
    guard: 'none',
    shape: wrapped('thickness', numberOrNull),
    mapError: mapFennowMaxError,
  }),
  fennowEndpoint({
    url: 'fennowm/handFocus',
    begins: true,
    description: 'Focuses on material of this thickness, in mm',
    request: z.object({ thickness: z.number() }),
    response: z.object({ success: z.boolean() }),
    method: 'handFocus',
    guard: 'none',
    args: ({ thickness }) => [thickness],
    shape: wrapped('success', flag),
  }),
  workEndpoint({
    url: 'fennowm/getHeadPosition',
    description: 'Where the laser head is, in mm',
    response: point,
    async run() {
      // A missing `apis` or a missing method gives undefined here instead of a type error, and
      // ends in the same failure below as an empty answer.
      const position = await requireExt().apis?.getHeadPosition?.<{ X?: number | null; Y?: number | null }>();
      const { X, Y } = position ?? {};
      // The comparison with null catches null and undefined only. The coordinate 0 is a real place
      // and must pass, which a test for a falsy value would prevent.
      if (X == null || Y == null) throw new Error('fennowm/getHeadPosition: device returned no position');
      // Keeps two decimals: 12.3456 becomes 1234.56, is rounded to 1235 and comes out as 12.35.
      const rounded = (value: number) => Math.round(value * 100) / 100;
      return { x: rounded(X), y: rounded(Y) };
    },
  }),
  fennowEndpoint({
    url: 'fennowm/measure',
    begins: true,
    description: 'Measures the material at a place, in mm',
    request: point,
    response: z.object({ value: z.number() }),
    method: 'measure',
    guard: 'none',
    args: pointArgs,
    shape: wrapped('value', number),
    mapError: mapFennowMaxError,
  }),
  fennowEndpoint({
    url: 'fennowm/moveGoTo',
    begins: true,
    description: 'Moves the head, without checks',
    request: point,
    method: 'moveGoTo',
    guard: 'none',
    args: pointArgs,
  }),
  fennowEndpoint({
    url: 'fennowm/moveGoToWithCheck',
    begins: true,
    description: 'Moves the head when nothing stands in the way',
    request: point,
    method: 'moveGoToWithCheck',
    guard: 'none',
    args: pointArgs,
    mapError: mapFennowMaxError,
  }),
  fennowEndpoint({
    url: 'fennowm/getLaserHeadOffset',
    description: 'How far the laser burns beside the red cross at a height, in mm',
    request: z.object({ focalLen: z.number() }),
    response: point,
    method: 'getOffsetDataForCorrect',
    guard: 'none',
    args: ({ focalLen }) => [focalLen],
    shape: record({ x: number, y: number }),
  }),
];

/** Runs a method that is guarded by checks, and returns the name of the check that refused, if any. */
async function runChecked(ext: Ext, method: string): Promise<string | undefined> {
  // Stays undefined unless the method calls its second callback. If that happens more than once,
  // the last key counts.
  let failedKey: string | undefined;
  // Passing the checks must really start the work, so `run` is called here. Its result is handed
  // back so that the method can wait for it; without the return a promise from `run` would be
  // lost.
  const onPass = (run: () => unknown) => run();
  // A refusal arrives through the callback and not as an exception. Exceptions of the method
  // itself are not caught here and reach the caller.
  await operationOf(ext, method)(onPass, (key: string) => {
    failedKey = key;
  });
  return failedKey;
}

const jobEndpoints: BridgeEndpoint[] = [
  workEndpoint({
    url: 'fennowm/pauseProcessing',
    description: 'Pauses the job',
    async run() {
      // Pausing and cancelling find their machine with `requireExtToStop` and the model's name,
      // while the other hand-written calls of this group use `requireExt`.
      const ext = requireExtToStop(MODEL);
      const key = await runChecked(ext, 'pauseProcessing');
      // Compared with undefined and not tested for truth, so that even an empty key counts as a
      // refusal.
      if (key === undefined) return null;
      // The mapper looks for a code in an object made up like an error. With a code, the message
      // is kept in the new error; without one, this plain object itself is thrown.
      throw mapFennowMaxError({ key, message: `fennowm/pauseProcessing 前置校验失败: ${key}` }, ext);
    },
  }),
  workEndpoint({
    url: 'fennowm/checkRestartProcessing',
    description: 'Whether a paused job can go on, which it does at the touch of the machine’s button',
    response: z.object({
      success: z.boolean(),
      failedKey: z.string().nullable(),
      code: z.string().nullable(),
    }),
    // Not a mere question: `runChecked` runs the work that `restartProcessing` hands over once its
    // checks pass. A refusal is an answer here and not an error, unlike in pausing: a refused key
    // gives `success: false` with that key, and `code` is null if the key has none.
    async run() {
      const ext = requireExt();
      const failedKey = (await runChecked(ext, 'restartProcessing')) ?? null;
      const code = failedKey === null ? null : (ext.resolveCheckCode(failedKey) ?? null);
      return { success: failedKey === null, failedKey, code };
    },
  }),
  workEndpoint({
    url: 'fennowm/getEstimatedTime',
    description: 'How long a program takes, in whole seconds; null when nobody can tell',
    request: z.object({ gcodePath: z.string().optional() }),
    response: z.object({ seconds: z.number().nullable() }),
    run: ({ gcodePath }) => estimateSeconds(gcodePath),
  }),
  fennowEndpoint({
    url: 'fennowm/syncProcessingParams',
    description:
      'Power in percent and speed in mm/s of each laser element of the job, for the check of flames',
    request: z.object({ params: z.array(z.object({ power: z.number(), speed: z.number() })) }),
    method: 'setNativeProcessingParams',
    guard: 'none',
    // The whole list is one argument; it is not spread over several.
    args: ({ params }) => [params],
  }),
  fennowEndpoint({
    url: 'fennowm/startWalkBorder',
    job: 'frames',
    description: 'Frames with a program',
    request: z.object({ gcode: z.string() }),
    method: 'startWalkBorder',
    guard: 'none',
    args: ({ gcode }) => [gcode],
    mapError: mapFennowMaxError,
  }),
  fennowEndpoint({
    url: 'fennowm/stopWalkBorder',
    job: 'ends frame',
    description: 'Ends framing',
    method: 'stopWalkBorder',
    guard: 'none',
  }),
  fennowEndpoint({
    url: 'fennowm/cancelProcess',
    job: 'ends job',
    description: 'Ends whatever the machine does or is about to do',
    // A function, so the machine is looked up for the call and not when this module loads.
    target: () => requireExtToStop(MODEL),
    method: 'job.cancel',
    guard: 'optional',
  }),
];

const upkeepEndpoints: BridgeEndpoint[] = [
  fennowEndpoint({
    url: 'fennowm/checkBeforeResetFactory',
    description: 'Fails while the machine is at work',
    throws: ['COMMON_BUSY'],
    method: 'ensureIdle',
    guard: 'none',
  }),
  fennowEndpoint({
    url: 'fennowm/resetFactory',
    begins: true,
    description: 'The machine forgets everything and leaves',
    throws: ['COMMON_BUSY', 'COMMON_RESET_FAIL'],
    response: z.object({ accepted: z.boolean().nullable() }),
    method: 'resetFactory',
    guard: 'none',
    // Three answers are possible: true, false, and null for whatever is not a boolean. A method
    // that returns nothing thus gives `accepted: null`, which must not be read as a refusal.
    shape: (accepted) => ({ accepted: typeof accepted === 'boolean' ? accepted : null }),
  }),
  fennowEndpoint({
    url: 'fennowm/resetHome',
    begins: true,
    description: 'Homes the head after an interruption',
    method: 'resetHome',
    guard: 'none',
    mapError: mapFennowMaxError,
  }),
  command('fennowm/closeResetHomeModal', 'closeResetHomeModal', 'The user has seen that homing is needed'),
  workEndpoint({
    url: 'fennowm/isResetInterrupt',
    description: 'Whether the head must be homed first, and what has interrupted its homing',
    response: z.object({ resetInterrupt: z.boolean(), reason: z.enum(NEED_RESET_REASONS).optional() }),
    async run() {
      const ext = requireExt();
      // This check is awaited before the reason is read, so the reason is the one that stands in
      // `deviceInfo` after the answer.
      const resetInterrupt = Boolean(await operationOf(ext, 'checkResetInterrupt')());
      // A reason can still stand in `deviceInfo` when no homing is due. It is left out then, so
      // `reason` appears only together with `resetInterrupt: true`.
      const reason = resetInterrupt ? toNeedResetReason(ext.deviceInfo.resetInterruptReason) : undefined;
      return { resetInterrupt, ...(reason && { reason }) };
    },
  }),
  fennowEndpoint({
    url: 'fennowm/applyLaserPower',
    description: 'Gives the design the parameters of the laser that sits in the machine',
    request: z.object({ power: z.number() }),
    response: z.object({ applied: z.boolean() }),
    method: 'applyLaserPower',
    guard: 'none',
    shape: wrapped('applied', flag),
  }),
  fennowEndpoint({
    url: 'fennowm/checkFirmwareHasUpdate',
    description: 'What newer firmware there is for the machine and its accessories',
    response: anyValue,
    method: 'checkFirmwareHasUpdate',
    guard: 'none',
    // Only undefined is changed, to null, which JSON can carry.
    shape: (result) => result ?? null,
  }),
  workEndpoint({
    url: 'fennowm/startFirmwareUpdate',
    begins: true,
    description: 'Begins the update; how it goes stands in the device’s `fmUpdateStatus`',
    async run() {
      const ext = requireExt();
      // Checking and starting have separate `try` blocks because their failures are translated
      // differently: those of the check by `mapFennowMaxError`, those of the start by
      // `nameRunningUpdate`. If the check fails, the start is never reached.
      try {
        await operationOf(ext, 'checkBeforeStartFirmwareUpdate')();
      } catch (error) {
        throw mapFennowMaxError(error, ext);
      }
      try {
        await operationOf(ext, 'startFirmwareUpdate')();
      } catch (error) {
        throw nameRunningUpdate(error);
      }
      return null;
    },
  }),
];

/**
 * Both ends are included: `whole(1, 4)` takes 1, 2, 3 and 4, and refuses 0, 5 and 2.5.
 */
const whole = (min: number, max: number) => z.number().int().min(min).max(max);

/**
 * The flame alarm is written out because `setter` has no place for `begins`, which depends on the
 * value there: true for 0, false for 1 and 3. The value 2 does not pass the schema.
 */
const settingEndpoints: BridgeEndpoint[] = [
  setter('fennowm/setFillLight', 'setFillLight', whole(0, 100), 'Sets the light, in percent'),
  setter(
    'fennowm/setPurifierTimeout',
    'setPurifierTimeout',
    z.number().int(),
    'How long the fan goes on, in s',
  ),
  fennowEndpoint({
    url: 'fennowm/setFlameAlarm',
    // By the time a delayed call arrives, somebody else's job may be burning.
    begins: ({ value }) => value === 0,
    description: 'Flame alarm: 0 off, 1 low, 3 high',
    request: z.object({ value: z.union([z.literal(0), z.literal(1), z.literal(3)]) }),
    method: 'setFlameAlarm',
    guard: 'none',
    args: ({ value }) => [value],
  }),
  setter('fennowm/setStopMove', 'setStopMove', z.boolean(), 'Whether the machine stops when it is moved'),
  setter('fennowm/setBeepEnable', 'setBeepEnable', z.boolean(), 'Switches the beeper'),
  setter('fennowm/setPurifierSpeed', 'setPurifierSpeed', whole(1, 4), 'The gear of the fan'),
  command('fennowm/refreshDeviceInfo', 'initDeviceInfo', 'Reads everything from the machine anew'),
];

/**
 * An endpoint added to one of the four lists is exported with it; a new list has to be spread here
 * as well.
 */
export const fennowMaxEndpoints: BridgeEndpoint[] = [
  ...headEndpoints,
  ...jobEndpoints,
  ...upkeepEndpoints,
  ...settingEndpoints,
];
