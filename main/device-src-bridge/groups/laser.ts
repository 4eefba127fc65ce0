/*
 * Declares the bridge endpoints for framing, the safety key, device information, the wireless
 * network and jobs cut off by a power failure. Plain entries forward to one named method and
 * describe its arguments and answer; those with a `run` combine several reads or steps. Several of
 * them rely on `deviceInfo`, which holds what was last read from the machine and may change while
 * a call waits. That is why some values are read again after an `await`.
 */
import * as z from 'zod';
import { maskedJson } from '@/common/masked-json';
import { isRecord } from '@/common/records';
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import { isOrderWithdrawn } from '@/ext-framework/contract/orders';
import {
  assertRemovable,
  requireExt,
  requireExtBySn,
  requireProcessingService,
} from '@/main/device-src-bridge/core/device-access';
import { assertExtMethod, callEndpoint, workEndpoint } from '../core/call';
import type { BridgeEndpoint } from '../core/registry';
import { anyValue, bySerial, bySerialOrNothing, connectionGuard, laserMotionGuard } from '../core/schemas';
import { asText, list, numberOrNull, type Shape, text, textOrNull, wrapped } from '../core/shapes';
import { currentExt, type SurfaceExt } from './surface-ext';

const borderEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    url: 'lr/stopWalkBorder',
    job: 'ends frame',
    description: 'Ends framing',
    target: requireProcessingService,
    method: 'stopWalkBorder',
  }),
  workEndpoint({
    url: 'lr/replaceWalkBorder',
    // A delayed call must not start a new frame: the last one may have ended while the phone slept.
    begins: true,
    description: 'Frames another outline from now on: path data in millimetres of the canvas',
    request: z.object({ source: z.string() }),
    response: z.object({ replaced: z.boolean() }),
    // Works out the box of the outline, has a program generated from it and hands that to the
    // machine. An empty outline, a missing program and a cancel all answer { replaced: false };
    // other errors reach the caller.
    async run({ source }) {
      const ext = currentExt();
      // Taken before the first `await`, so that a cancel during the import or the generation shows
      // in `aborted`. Taken later, it could miss one that had already come.
      const cancelled = ext.orders.beginChange('frame');
      // Looked up first, so that a machine without a generator fails before any geometry is loaded
      // or measured.
      const generate = assertExtMethod(ext, 'gcodeBuilder.reGeneralWalkBorderGcode');
      // Imported on the first call, so loading the endpoints doesn't load the canvas geometry.
      const { measureSvgPathBBox } = await import('@/canvas/geometry/path-data');
      const box = measureSvgPathBBox(source);
      const isEmpty = box.width === 0 && box.height === 0;
      const program = !isEmpty && (await generate({ ...box, path: source }));
      // The last look before the program goes out. A cancel may have come while it was being
      // generated.
      if (!program || cancelled.aborted) return { replaced: false };
      try {
        await assertExtMethod(ext, 'replaceWalkBorder')(program);
      } catch (error) {
        // A cancel may also arrive during the replacement and then surfaces as an error. It is the
        // user's wish and no failure, so it gets the same answer as an earlier cancel.
        if (isOrderWithdrawn(error)) return { replaced: false };
        throw error;
      }
      return { replaced: true };
    },
  }),
];

// MD mode: the machine starts a job only if its key is in place and the door of the room is closed.
const safetyKeyEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    url: 'lr/setMdMode',
    description: 'Switches the safety-key mode',
    throws: [...connectionGuard, 'LR_FOCUSING'],
    request: z.object({ enabled: z.boolean() }),
    response: z.object({ mdMode: z.boolean() }),
    method: 'md.setMDModeCore',
    args: ({ enabled }) => [enabled],
    // Answers the mode that was asked for; what the method itself returns isn't read.
    shape: (_, { enabled }) => ({ mdMode: enabled }),
  }),
  workEndpoint({
    url: 'lr/refreshMdState',
    description: 'Reads the safety-key mode, which another app may have changed',
    request: bySerialOrNothing,
    response: z.object({ mdMode: z.boolean() }),
    // Compares the known mode before and after the query, because the user may switch it while the
    // machine is still answering.
    async run({ snCode }) {
      const ext = requireExtBySn(snCode);
      const getConfigs = assertExtMethod(ext, 'apis.getConfigs');
      const updateMode = assertExtMethod(ext, 'md.updateMode');
      // A function and not a value, since `deviceInfo` has to be read afresh after the query.
      const knownMode = () => (ext.deviceInfo as LaserInfo).mdMode;
      const before = knownMode();
      const configs = (await getConfigs()) as { mdMode?: unknown } | undefined;
      // Example: the mode was off before, the user turns it on during the query and the answer
      // still says off. The two known values differ, so on stands. Had nothing changed, the answer
      // would decide.
      const known = knownMode();
      // If the answer lacks the mode, the known one counts, as nothing may be allowed that the mode forbids. If the mode was
      // changed meanwhile, the answer is outdated.
      const mdMode = Boolean(known === before ? (configs?.mdMode ?? known) : known);
      // Passed on before the endpoint answers, so the extension and the caller end up with the
      // same mode.
      await updateMode(mdMode);
      return { mdMode };
    },
  }),
  callEndpoint({
    url: 'lr/mdStartProcess',
    begins: true,
    description: 'Starts the job that waits for the safety key',
    throws: [
      'COMMON_DISCONNECTED',
      'COMMON_CLOUD_ONLY',
      ...laserMotionGuard,
      ...(['LR_MD_KEY_NOT_DETECTED', 'LR_MD_DOOR_OPEN', 'LR_MD_POWERING_ON', 'LR_MD_LASER_WARMING'] as const),
    ],
    method: 'md.startProcessForBridge',
  }),
];

const informationEndpoints: BridgeEndpoint[] = [
  workEndpoint({
    url: 'lr/getWorkingInfo',
    description: 'Working and standby hours and the number of jobs, as last read from the device',
    request: bySerialOrNothing,
    response: z.object({
      workTime: z.number().nullable(),
      workTimes: z.number().nullable(),
      standByTime: z.number().nullable(),
      snCode: z.string().nullable(),
    }),
    // Asks the machine nothing. Newer figures need "lr/refreshDeviceInfo" first.
    run({ snCode }) {
      const { deviceInfo: info } = requireExtBySn(snCode);
      // Null means that a figure isn't known, which differs from 0 hours or 0 jobs.
      return {
        workTime: numberOrNull(info.workTime),
        workTimes: numberOrNull(info.workTimes),
        standByTime: numberOrNull(info.standByTime),
        snCode: textOrNull(info.snCode),
      };
    },
  }),
  callEndpoint({
    url: 'lr/refreshDeviceInfo',
    description: 'Reads everything from the device anew',
    request: bySerialOrNothing,
    target: ({ snCode }) => requireExtBySn(snCode),
    method: 'initDeviceInfo',
  }),
];

/** Some models list their networks as names, others as records. */
const networkName: Shape<string> = (network) => asText(isRecord(network) ? network.ssid : network);

// Used over a cable or the machine's own network. Neither requests nor answers may be logged.
const wifiEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    url: 'lr/listWifi',
    description: 'The networks around the device, the strongest first',
    response: z.object({ list: z.array(z.string()) }),
    method: 'apis.listWifi',
    shape: wrapped('list', list(networkName)),
  }),
  callEndpoint({
    url: 'lr/configWifi',
    description: 'Gives the device the credentials of a network; "lr/wifiIp" tells when it has joined',
    throws: ['COMMON_BUSY'],
    request: z.object({ ssid: z.string(), password: z.string() }),
    response: z.object({ accepted: z.boolean() }),
    // Somebody who follows the job through the old network could no longer stop it.
    async target() {
      const ext = requireExt();
      // Awaited before the credentials go out, so a refusal leaves the device on its present
      // network.
      await assertRemovable(ext);
      // The machine that was checked is the one that gets the call. Another lookup after the
      // `await` could find a different one.
      return ext;
    },
    method: 'apis.configWifi',
    // The device uses other field names: `ssid` becomes `username` and `password` becomes
    // `passwd`, both inside `data`.
    args: ({ ssid, password }) => [{ data: { username: ssid, passwd: password } }],
    // Says no more than that the call went through; the device's own answer isn't read.
    shape: () => ({ accepted: true }),
  }),
  callEndpoint({
    url: 'lr/wifiIp',
    description: 'Address of the device on its wireless network; empty or "0.0.0.0" until it has joined',
    response: z.object({ ip: z.string() }),
    method: 'apis.ip',
    shape: wrapped('ip', text),
  }),
  workEndpoint({
    url: 'lr/wifiStatus',
    description: 'Whether the device has joined the network whose credentials it holds, for diagnosis',
    response: z.object({ ip: z.string(), hotspot: anyValue, wlan: anyValue }),
    // The address method is required, and its absence fails the call. The three reads themselves
    // can each fail and leave null or empty text without hiding the others.
    async run() {
      const ext = currentExt();
      const readIp = assertExtMethod(ext, 'apis.ip');
      const orNothing = async (read: () => unknown) => {
        try {
          // The `await` has to stand inside the `try`; a promise returned without it would reject
          // past the `catch`.
          return (await read()) ?? null;
        } catch {
          return null;
        }
      };
      return {
        ip: text(await orNothing(readIp)),
        hotspot: await orNothing(() => ext.apis?.getHostpotInfo?.()),
        wlan: await orNothing(async () => {
          // `wlan` comes from `deviceInfo`, so that is read anew first. If this fails, the answer
          // is null and not the old value.
          await ext.initDeviceInfo();
          const { wlan }: LaserInfo = ext.deviceInfo;
          return wlan;
        }),
      };
    },
  }),
];

/**
 * The first endpoint tells whether to ask the user, the second takes the decision back to the
 * machine.
 */
const powerLossEndpoints: BridgeEndpoint[] = [
  workEndpoint({
    url: 'lr/getPowerResume',
    description: 'Whether to ask the user about a job that a power failure has interrupted',
    request: bySerialOrNothing,
    response: z.object({
      shouldPrompt: z.boolean(),
      status: z.boolean(),
      mdMode: z.boolean(),
      calibrationPending: z.boolean(),
      raw: z.string(),
    }),
    async run({ snCode }) {
      const ext = requireExtBySn(snCode);
      const query = assertExtMethod(ext, 'apis.getPowerResume');
      const answer = (await query({ params: { action: 'query' } })) ?? null;
      // Just a literal true counts. A missing answer, 1 or "true" means that no job waits.
      const status = (answer as { status?: unknown } | null)?.status === true;
      // With the safety key on, no job may go on by itself. And a first calibration has to come before any job.
      const info: LaserInfo = ext.deviceInfo;
      const mdMode = info.mdMode === true;
      // Pending just when the flag is false. A machine that doesn't report it, with undefined,
      // isn't held back.
      const calibrationPending = info.secondOffsetFlag === false;
      // If another job has run since, the machine no longer holds the material of the interrupted one.
      const canGoOn = (ext as SurfaceExt).powerFailure?.canGoOn !== false;
      // The single conditions go along with the verdict, so the caller can see what prevented the
      // question. With `status` and `mdMode` both true, `shouldPrompt` is false.
      return {
        shouldPrompt: status && !mdMode && !calibrationPending && canGoOn,
        status,
        mdMode,
        calibrationPending,
        raw: maskedJson(answer),
      };
    },
  }),
  callEndpoint({
    url: 'lr/setPowerResume',
    // Depends on the payload: 'start' can set a job going, while a late 'cancel' does no harm and
    // may still pass.
    begins: ({ action }) => action === 'start',
    description: '"start" keeps the interrupted job, "cancel" drops it',
    request: bySerial.extend({ action: z.enum(['start', 'cancel']) }),
    response: z.object({ accepted: z.boolean() }),
    target: ({ snCode }) => requireExtBySn(snCode),
    method: 'apis.setPowerResume',
    // The same nesting as in the query above, with the action inside `params`.
    args: ({ action }) => [{ params: { action } }],
    shape: () => ({ accepted: true }),
  }),
];

/** The endpoints with the prefix "lr/", except for the calibrations. */
export const laserEndpoints: BridgeEndpoint[] = [
  ...borderEndpoints,
  ...safetyKeyEndpoints,
  ...informationEndpoints,
  ...wifiEndpoints,
  ...powerLossEndpoints,
];
