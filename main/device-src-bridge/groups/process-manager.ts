/*
 * Builds the list of "pm/" endpoints from three groups: questions about a job, commands that move
 * a machine, and the preparation of a job. The commands look their manager up through the serial
 * number in the request, while the other groups mostly work on the current device. Where a target
 * and a method are given, `args` turns the checked request into positional arguments and `shape`
 * turns the raw result into the response. Three of the questions must also work for models without
 * a process manager, so they try the fallbacks of job-by-status before they ask for a manager.
 */
import * as z from 'zod';
import {
  findBySn,
  managerOf,
  requirePm,
  requirePmBySn,
  requirePmToStop,
} from '@/main/device-src-bridge/core/device-access';
import { callEndpoint, workEndpoint } from '../core/call';
import type { BridgeEndpoint } from '../core/registry';
import { bySerial, bySerialToStop, freeFormRecord, LONG_WORK_MS, optionalName } from '../core/schemas';
import { numberOr, record, text, textOrNull, wholeSeconds } from '../core/shapes';
import {
  fetchDeviceTaskIdFallback,
  isNoPmFallbackExt,
  pmLogger,
  processingStateFallback,
  resumeLocalTaskFallback,
} from './job-by-status';
import { currentExt, type SurfaceExt, serialOf } from './surface-ext';

/** Fails for a model without a process manager. */
function current() {
  // Called only for its failure; the result is dropped. The extension is returned instead because
  // the methods of these endpoints are written as paths from it, such as
  // "processManager.startTask".
  requirePm();
  return currentExt();
}

/**
 * Gives the manager itself, so the methods of the commands carry no "processManager." prefix.
 */
const commanded = ({ snCode }: { snCode?: string }) => requirePmBySn(snCode);
/**
 * For a cancel the task id is used twice: here to find the manager, and again in `args` to tell it
 * which task is meant.
 */
const stopped = ({ snCode, taskId }: { snCode?: string; taskId?: string }) => requirePmToStop(snCode, taskId);

/**
 * Shared by the state query and by resuming, with or without the fallback, so each of those
 * sources has to fit it. The times in `elapsedTimeMs` and `updatedAt` must be whole: 1500 passes,
 * 1500.5 does not, while `estimatedTimeSec` may have a fraction.
 */
const processingState = z
  .object({
    stage: z.string(),
    rawStatus: z.string(),
    isConnected: z.boolean(),
    isProcessing: z.boolean(),
    isMinimized: z.boolean(),
    uploadProgress: z.number(),
    elapsedTimeMs: z.int(),
    estimatedTimeSec: z.number().nullable(),
    taskId: z.string(),
    snCode: z.string(),
    instanceId: z.string(),
    updatedAt: z.int(),
    lastError: z.string().nullable(),
    isLocalTask: z.boolean(),
  })
  .nullable();

const queryEndpoints: BridgeEndpoint[] = [
  workEndpoint({
    url: 'pm/getProcessingState',
    description: "State of the current device's job, null without one",
    response: processingState,
    run() {
      const ext = currentExt();
      // Has to come before `requirePm()`, which fails for a model without a manager and would
      // leave the fallback unreached.
      if (isNoPmFallbackExt(ext)) return processingStateFallback(ext);
      // The schema accepts null but not undefined, so a manager without a job needs the
      // conversion.
      return requirePm().getProcessingState() ?? null;
    },
  }),
  workEndpoint({
    url: 'pm/fetchDeviceTaskId',
    description: 'The task that the current device works on',
    response: z.object({ taskId: z.string().nullable() }),
    async run() {
      const ext = currentExt();
      // Awaited inside the object, because the response needs the id itself and not a promise of
      // it.
      if (isNoPmFallbackExt(ext)) return { taskId: await fetchDeviceTaskIdFallback(ext) };
      return { taskId: textOrNull(await requirePm().fetchDeviceTaskId()) };
    },
  }),
  workEndpoint({
    url: 'pm/resumeLocalTask',
    description:
      'Takes up a job again that this app has started; null when the device has another one or none',
    request: z.object({ snCode: z.string() }),
    response: processingState,
    async run({ snCode }) {
      // An empty serial number names nobody and skips the search. A number that is not found also
      // leaves this undefined, and the current device is taken next.
      const named = snCode ? (findBySn(snCode) as SurfaceExt | undefined) : undefined;
      const ext = named ?? currentExt();
      // The fallback gets the serial number as it was asked for, and decides before the comparison
      // below is made.
      if (isNoPmFallbackExt(ext)) return resumeLocalTaskFallback(ext, snCode);
      const manager = managerOf(ext);
      // An empty string when the device has no serial number yet. Asked for "A1" while only "B2"
      // is current, `known` is "B2" and `named` is undefined, so the answer is null. If the
      // current device has no number, its manager is asked for "A1" after all.
      const known = serialOf(ext);
      // Asked for the job of another device, the manager would take its own job for that of another phone.
      if (known && !named) return null;
      // The device's own number goes first; the requested one only fills in when the device has
      // none.
      return (await manager.resumeLocalTask(known || snCode)) ?? null;
    },
  }),
  callEndpoint({
    url: 'pm/getEstimatedTime',
    description: 'How long a program will take, by default that of the uploaded job',
    request: z.object({ gcodePath: z.string().optional() }),
    response: z.object({ seconds: z.int().nullable() }),
    target: current,
    method: 'processManager.getEstimatedTime',
    args: ({ gcodePath }) => [gcodePath],
    shape(raw) {
      // The raw value is logged beside the converted one, so that a null in the response can be
      // traced to what the manager returned.
      const seconds = wholeSeconds(raw);
      pmLogger.log(`[getEstimatedTime] raw=${raw} seconds=${seconds}`);
      return { seconds };
    },
  }),
];

// These move a machine. With several machines connected the caller names the one that is meant.
const commandEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    url: 'pm/startProcess',
    begins: true,
    description: 'Starts the uploaded job',
    throws: ['COMMON_DISCONNECTED'],
    request: bySerial,
    target: commanded,
    method: 'startProcess',
  }),
  callEndpoint({
    url: 'pm/pauseProcessing',
    description: 'Pauses the job',
    throws: ['COMMON_DISCONNECTED'],
    request: bySerialToStop,
    target: stopped,
    method: 'pauseProcessing',
  }),
  callEndpoint({
    url: 'pm/continueProcess',
    begins: true,
    description: 'Goes on with the job',
    throws: ['COMMON_DISCONNECTED'],
    request: bySerial,
    target: commanded,
    method: 'continueProcess',
  }),
  callEndpoint({
    url: 'pm/cancelProcessing',
    job: 'ends job',
    description: 'Cancels the job; a task that is still in the queue must be named',
    throws: ['COMMON_DISCONNECTED'],
    request: bySerialToStop.extend({ taskId: optionalName }),
    target: stopped,
    method: 'cancelProcessing',
    args: ({ taskId }) => [taskId],
  }),
];

const preparationEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    url: 'pm/cancelUploadGCode',
    job: 'ends upload',
    description: 'Ends the upload',
    // Takes no serial number or task id, since the request has none; the arrow function keeps
    // whatever a target is handed from arriving as one.
    target: () => requirePmToStop(),
    method: 'cancelUploadGCode',
  }),
  callEndpoint({
    url: 'pm/generateGcodeFromVyx',
    job: 'prepares',
    description: 'Makes the job of one canvas of a project file, or only its framing program',
    timeoutMs: LONG_WORK_MS,
    request: z.object({
      vyxPath: z.string(),
      canvasId: z.string(),
      isWalkBorder: z.boolean().default(false),
      processableElementIds: z.array(z.string()).default([]),
    }),
    target: current,
    method: 'processManager.generateGcodeFromVyx',
    // The list of elements is left out entirely when it is empty, so that it is not read as a
    // choice of no elements. Without ids the manager gets three arguments; with ["a", "b"] it gets
    // a fourth, that list.
    args: ({ vyxPath, canvasId, isWalkBorder, processableElementIds: ids }) => [
      vyxPath,
      canvasId,
      isWalkBorder,
      ...(ids.length ? [ids] : []),
    ],
  }),
  callEndpoint({
    url: 'pm/startTask',
    job: 'sends',
    description: 'Creates a task and starts it, for models that do both at once',
    timeoutMs: LONG_WORK_MS,
    request: z.object({ params: freeFormRecord, options: freeFormRecord.default({}) }),
    response: z.object({ code: z.int(), msg: z.string(), taskId: z.string() }),
    target: current,
    method: 'processManager.startTask',
    // `options` is an empty object when the caller leaves it out, so the second argument is never
    // undefined. In the response a code of -1 stands for a result without a number there.
    args: ({ params, options }) => [params, options],
    shape: record({ code: numberOr(-1), msg: text, taskId: text }),
  }),
];

/** The "pm/" family: jobs by the process manager of their device. */
export const processManagerEndpoints: BridgeEndpoint[] = [
  ...queryEndpoints,
  ...commandEndpoints,
  ...preparationEndpoints,
];
