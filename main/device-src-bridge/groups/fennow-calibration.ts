/*
 * Offers the calls for calibrating the laser head and for aligning a photo. Simple calls name a
 * method of the machine and let `callEndpoint` do the rest, while `workEndpoint` entries run their
 * own code where several reads or steps belong together. Opening a calibration remembers its
 * machine in `opened`, and closing uses and clears it, so the two form a pair around the uploads
 * and the storing.
 */
import * as z from 'zod';
import { askTwice } from '@/common/timing';
import type { Ext } from '@/ext-framework/contract/ext';
import { findMethod, requireExt } from '@/main/device-src-bridge/core/device-access';
import { callEndpoint, workEndpoint } from '../core/call';
import type { BridgeEndpoint } from '../core/registry';
import { flag, number, numberOrNull, record, textOrNull, wrapped } from '../core/shapes';
import { calibratedMachine } from './calibrated-machine';
import { operationOf } from './fennow';

/**
 * `toCalibrate` serves as a `target` below and is also called directly by `openCalibration`, which
 * keeps the machine it returns.
 */
const { toCalibrate, toTryStoring } = calibratedMachine();

/**
 * Here `ok` carries the method's own answer, so a call that succeeds can still report false.
 */
const ok = { response: z.object({ ok: z.boolean() }), shape: wrapped('ok', flag) };
/**
 * Here the answer is ignored: even undefined gives { ok: true }, and a failure shows up as an
 * error instead.
 */
const accepted = { response: z.object({ ok: z.boolean() }), shape: () => ({ ok: true }) };

/**
 * The machine that was told that its calibration is open. It must also be told of the end, even if the user has turned to
 * another machine.
 */
let opened: Ext | undefined;

/** Unknown values are null, so this also works while the machine can't be reached. */
async function readPhotoAlignParams() {
  // Stands outside `orNull`, so having no current machine fails the whole call, while a machine
  // that doesn't answer merely gives nulls.
  const ext = requireExt();
  const { focusedHeight } = ext as { focusedHeight?: number };
  // Awaiting inside the `try` catches rejections as well as direct throws. `??` replaces just null
  // and undefined, so false and 0 survive as real values.
  const orNull = async (read: () => unknown) => {
    try {
      return (await read()) ?? null;
    } catch {
      return null;
    }
  };
  const data = { alias: 'config', type: 'user', kv: ['photoCalibrationValue'] };
  // Asked twice, because without this value the photo would not lie where the bed is.
  const ask = async () => ext.apis?.getConfigs?.({ data });
  // Both reads run side by side. Neither can reject, thanks to `orNull`, so one failure doesn't
  // discard the other's value. A machine without `getLaserCalibStatus` gives undefined, hence
  // null.
  const [configs, calibrated] = await Promise.all([
    orNull(() => askTwice(ask)) as Promise<Record<string, unknown> | null>,
    orNull(() => findMethod(ext, 'getLaserCalibStatus')?.()),
  ]);
  // The canvas's `focalLen` wins, and `focusedHeight` steps in when it is missing; a `focalLen` of
  // 0 is kept. `laserCalibrated` stays null unless the answer was a real boolean, so "unknown"
  // isn't mistaken for "not calibrated".
  return {
    photoCalibrationValue: textOrNull(configs?.photoCalibrationValue),
    focalLen: numberOrNull(await orNull(() => ext.dataSource?.currentModeData.focalLen ?? focusedHeight)),
    laserCalibrated: typeof calibrated === 'boolean' ? calibrated : null,
  };
}

export const fennowCalibrationEndpoints: BridgeEndpoint[] = [
  workEndpoint({
    url: 'fennowm/calibCheck',
    description: 'What a calibration would be refused for',
    response: z.object({ pass: z.boolean(), failKey: z.string().nullable(), code: z.string().nullable() }),
    async run() {
      const ext = requireExt();
      const answer = await operationOf(ext, 'calibCheck')();
      const [result, key]: unknown[] = Array.isArray(answer) ? answer : [];
      // Only an explicit false refuses. [false, 'idle'] gives the failed key 'idle', while
      // undefined, [] and [true] all pass.
      if (result !== false) return { pass: true, failKey: null, code: null };
      const failKey = textOrNull(key);
      // A key that the machine can't resolve gives a null code, but the caller still gets the key
      // itself.
      return { pass: false, failKey, code: (failKey && ext.resolveCheckCode(failKey)) || null };
    },
  }),
  callEndpoint({
    url: 'fennowm/uploadCalibGcode',
    begins: true,
    description: 'Sends the program that burns the calibration cross at a height',
    request: z.object({ focalLen: z.number() }),
    target: toCalibrate,
    method: 'uploadCalibLaserGcode',
    guard: 'none',
    args: ({ focalLen }) => [focalLen],
    ...accepted,
  }),
  callEndpoint({
    url: 'fennowm/setCalibData',
    description: 'Stores an offset such as "R1X0.1Y-0.2Z12.5" on the machine',
    request: z.object({ offset: z.string() }),
    target: toTryStoring('setCalibData'),
    method: 'setCalibData',
    guard: 'none',
    // The offset stays a string, exactly as received; the second argument is fixed.
    args: ({ offset }) => [offset, 'drivingLaser'],
    ...ok,
  }),
  callEndpoint({
    url: 'fennowm/writeCalibSn',
    description: 'The machine remembers that this head is calibrated',
    target: toTryStoring('writeLaserCalibSn'),
    method: 'writeLaserCalibSn',
    guard: 'optional',
    ...ok,
  }),
  callEndpoint({
    url: 'fennowm/refreshRedCrossCalib',
    description: 'Reads the calibration of the red cross anew',
    method: 'getRedCrossCalibData',
    guard: 'optional',
  }),
  callEndpoint({
    url: 'fennowm/getLaserCalibPoints',
    description: 'Both stored points of the laser calibration',
    response: z.object({ points: z.array(z.object({ X: z.number(), Y: z.number(), Z: z.number() })) }),
    method: 'getLaserCalibPoints',
    guard: 'none',
    // An answer that isn't an array becomes an empty list, so callers must be ready for no points.
    shape: (points) => ({
      points: (Array.isArray(points) ? points : []).map(record({ X: number, Y: number, Z: number })),
    }),
  }),
  callEndpoint({
    url: 'fennowm/uploadCorrectGcode',
    begins: true,
    description: 'Sends a program of the native side that aligns the photo',
    request: z.object({ gcode: z.string() }),
    method: 'uploadGcodeByHTTP',
    guard: 'none',
    args: ({ gcode }) => [gcode, 'Laser'],
    ...accepted,
  }),
  workEndpoint({
    url: 'fennowm/getPhotoAlignParams',
    description: 'What aligning a photo starts from; null for what nobody can tell',
    response: z.object({
      photoCalibrationValue: z.string().nullable(),
      focalLen: z.number().nullable(),
      laserCalibrated: z.boolean().nullable(),
    }),
    run: readPhotoAlignParams,
  }),
  workEndpoint({
    url: 'fennowm/openCalibration',
    description: 'The calibration begins, and its checks ask for a laser head',
    // The machine is remembered before anything is sent to it, so a close can still reach it if a
    // later step throws. The type is set before the calibration is shown as open.
    run() {
      opened = toCalibrate();
      const update = operationOf(opened, 'updateReactiveData');
      update('calibType', 'LASER');
      update('calibModalVisible', true);
      return null;
    },
  }),
  workEndpoint({
    url: 'fennowm/closeCalibration',
    description: 'The calibration has ended',
    // Without an earlier open, the current machine is told. `opened` is cleared last: if the
    // update throws, another close still goes to the same machine.
    run() {
      operationOf(opened ?? requireExt(), 'updateReactiveData')('calibModalVisible', false);
      opened = undefined;
      return null;
    },
  }),
];
