/*
 * Describes how the native job screens make, frame, send, control and minimise the job of the
 * current device. Most entries name a target and one of its methods and leave the call to
 * `callEndpoint`; the entries that need logic of their own run a function that starts from
 * `currentExt()`. Raw results pass through a shape that picks out the listed fields, which has to
 * agree with the response schema beside it. Two uploads exist side by side: "uploadGcode" calls
 * the processing service directly, and "uploadGCodeWithCheck" goes through `uploadGuarded` and can
 * report the check that refused.
 */
import * as z from 'zod';
import { BusinessError, type CheckKey } from '@/common/business-error';
import { requireExtService, requireProcessingService } from '@/main/device-src-bridge/core/device-access';
import { callEndpoint, workEndpoint } from '../core/call';
import type { BridgeEndpoint } from '../core/registry';
import { connectionGuard, freeFormRecord, LONG_WORK_MS, laserMotionGuard } from '../core/schemas';
import {
  asText,
  flag,
  list,
  number,
  numberOr,
  numberOrNull,
  optionalFlag,
  optionalNumber,
  optionalText,
  record,
  text,
  wholeSeconds,
  wrapped,
} from '../core/shapes';
import { checkDeviceConfig, debugUploadChecks } from './device-checks';
import { uploadGuarded } from './guarded-upload';
import { currentExt, localTaskId } from './surface-ext';

/**
 * Kept without the connection keys because it is used in two ways: `uploadChecks` puts them in
 * front, and "checkDeviceConfig" lists them itself together with two further keys.
 */
const jobChecks: CheckKey[] = [
  'COMMON_FILE_TOO_LARGE',
  'COMMON_NO_KEY_LOCK',
  'COMMON_FLAMMABILITY',
  'LR_GAP_OPEN',
  ...laserMotionGuard,
];
/**
 * Both uploads declare this same list, so a key added here or in `jobChecks` is declared for the
 * plain one and the checked one.
 */
const uploadChecks: CheckKey[] = [...connectionGuard, ...jobChecks];

/**
 * The function itself, not its result: the service is looked up when an endpoint is called, so a
 * later change of device is noticed. Calling it here would tie the list to the moment of loading.
 */
const target = requireProcessingService;

/**
 * Spread into "generateGcodeByVyx" and "walkBorder". The two halves must be changed together: a
 * field that only the schema has is never filled, and one that only the shape has is not declared.
 * A result without a numeric code gets -1, while the other fields may be absent.
 */
const generateResult = {
  response: z.object({
    code: z.int(),
    gcode: z.string().optional(),
    border: z.string().optional(),
    outputFile: z.string().optional(),
    noPreview: z.boolean().optional(),
    gcodePreViewPath: z.string().optional(),
    snapShotScale: z.number().optional(),
  }),
  /** Only these fields: the generator's own result also contains the whole design. */
  shape: record({
    code: numberOr(-1),
    gcode: optionalText,
    border: optionalText,
    outputFile: optionalText,
    noPreview: optionalFlag,
    gcodePreViewPath: optionalText,
    snapShotScale: optionalNumber,
  }),
};

const programEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    url: 'generateGcodeByVyx',
    job: 'prepares',
    description: 'Makes the programs of a project file, by default of "vyxFile.vyx" in the app data folder',
    timeoutMs: LONG_WORK_MS,
    request: z.object({ vyxPath: z.string().optional() }),
    target,
    method: 'generateGcodeByVyx',
    // Without a path undefined is passed on, and the default file is chosen behind this call.
    args: ({ vyxPath }) => [vyxPath],
    ...generateResult,
  }),
  callEndpoint({
    url: 'walkBorder',
    job: 'frames',
    description: 'Makes the framing program of a project file and starts framing',
    timeoutMs: LONG_WORK_MS,
    request: z.object({ vyxPath: z.string() }),
    target,
    method: 'walkBorder',
    args: ({ vyxPath }) => [vyxPath],
    ...generateResult,
  }),
  callEndpoint({
    url: 'stopWalkBorder',
    job: 'ends frame',
    description: 'Ends framing',
    target,
    method: 'stopWalkBorder',
  }),
];

/**
 * The targets differ within this group: the job's own actions go to the processing service, and
 * the two subscriptions go to the ext service. The url "cancelUploadGcode" and its method
 * `cancelUploadGCode` differ in the case of one letter, and each has to keep its spelling.
 */
const jobEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    url: 'estimatedTime',
    description: 'How long the current job will take',
    response: z.object({ seconds: z.int().nullable() }),
    target,
    method: 'estimatedTime',
    shape: wrapped('seconds', wholeSeconds),
  }),
  callEndpoint({
    url: 'uploadGcode',
    job: 'sends',
    description: 'Sends the current job to the device; fails when it does not get there',
    timeoutMs: LONG_WORK_MS,
    throws: uploadChecks,
    target,
    method: 'uploadGcode',
  }),
  callEndpoint({
    url: 'cancelUploadGcode',
    job: 'ends upload',
    description: 'Ends the upload',
    target,
    method: 'cancelUploadGCode',
  }),
  callEndpoint({ url: 'pauseProcess', description: 'Pauses the job', target, method: 'pauseProcess' }),
  callEndpoint({
    url: 'continueProcess',
    begins: true,
    description: 'Goes on with the job',
    target,
    method: 'continueProcess',
  }),
  callEndpoint({
    url: 'cancelProcess',
    job: 'ends job',
    description: 'Cancels the job',
    target,
    method: 'cancelProcess',
  }),
  callEndpoint({
    url: 'subscribeProcessingState',
    description: "From now on each new stage of the current device's job is pushed",
    response: z.object({ subscribed: z.boolean() }),
    target: requireExtService,
    method: 'subscribeProcessingState',
    shape: wrapped('subscribed', flag),
  }),
  callEndpoint({
    url: 'unsubscribeProcessingState',
    description: 'Ends the pushes of the job',
    response: z.object({ unsubscribed: z.boolean() }),
    target: requireExtService,
    method: 'unsubscribeProcessingState',
    shape: wrapped('unsubscribed', flag),
  }),
  callEndpoint({
    url: 'correctionProcessingTime',
    description: "Corrects the job's estimate by what the device tells",
    response: z.object({ time: z.int() }),
    method: 'correctionProcessingTime',
    shape: record({ time: number }),
  }),
  workEndpoint({
    url: 'getCurrentLocalTaskId',
    description: 'The job that this app has made for the current device',
    response: z.object({ taskId: z.string().nullable() }),
    // Reads the task that is stored under the device's serial number. Without a serial number, or
    // without a stored task, the id is null and not an error.
    run: () => ({ taskId: localTaskId(currentExt()) }),
  }),
  callEndpoint({
    url: 'cancelEstimateSync',
    description: 'Ends a running time estimate',
    method: 'deviceContext.zqm.cancelEstimateSync',
    guard: 'optional',
    isDetached: true,
  }),
  callEndpoint({
    url: 'uploadProjectPackage',
    description: "Sends the user's feedback on a job, with the files that show what was made",
    request: z.object({
      evaluateData: freeFormRecord,
      vyxPath: z.string().optional(),
      includeXf: z.boolean().optional(),
      meta: freeFormRecord.optional(),
      extraReportFields: freeFormRecord.optional(),
    }),
    response: z.object({
      ok: z.boolean(),
      uploaded: z.array(z.string()),
      localOnly: z.boolean().optional(),
      error: z.string().optional(),
    }),
    method: 'uploadProjectPackage',
    // Hands over the whole request as one object, so here the names of the fields matter to the
    // method and not their order.
    args: (request) => [request],
    shape: record({ ok: flag, uploaded: list(asText), localOnly: optionalFlag, error: optionalText }),
  }),
];

/** Models that never minimise have nothing to do here. For other models a missing manager is an error. */
function minimizer({ needed = false } = {}): object {
  // Both managers are read from one extension, so the decision cannot mix two devices.
  const { minimizedProcessManager, processManager } = currentExt();
  // Comes first, so a model that has this manager gets it whatever `needed` says.
  if (minimizedProcessManager) return minimizedProcessManager;
  // A missing `processManager` marks a model that never minimises. The empty object has neither
  // `minimize` nor `restore`, which the "optional" guard of those two endpoints allows for. With a
  // `processManager` present, or with `needed` set, the error below follows.
  if (!needed && !processManager) return {};
  throw new BusinessError(
    'MINIMIZED_PROCESS_MANAGER_UNAVAILABLE',
    'ext.minimizedProcessManager is undefined',
  );
}

/**
 * Only the estimate may be null, for a job whose length is not known; the readers of the other
 * fields have to deliver the plain types of the response.
 */
const minimizedState = record({
  instanceId: text,
  taskId: text,
  stage: text,
  rawStatus: text,
  isConnected: flag,
  elapsedTimeMs: number,
  estimatedTimeSec: numberOrNull,
  minimizedAt: number,
});

const minimizedEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    url: 'minimizeProcessing',
    description: 'The job goes on without its window',
    // Wrapped so that nothing handed to a target is taken for the options of `minimizer`.
    target: () => minimizer(),
    method: 'minimize',
    guard: 'optional',
  }),
  callEndpoint({
    url: 'restoreMinimizedProcessing',
    description: "The job's window is open again",
    target: () => minimizer(),
    method: 'restore',
    guard: 'optional',
  }),
  callEndpoint({
    url: 'getMinimizedState',
    description: 'The minimised job of the current device, null without one',
    response: z
      .object({
        instanceId: z.string(),
        taskId: z.string(),
        stage: z.string(),
        rawStatus: z.string(),
        isConnected: z.boolean(),
        elapsedTimeMs: z.int(),
        estimatedTimeSec: z.number().nullable(),
        minimizedAt: z.int(),
      })
      .nullable(),
    // This call has to return a state and has no "optional" guard, so an empty object would not
    // do; a model that never minimises gets the error here.
    target: () => minimizer({ needed: true }),
    method: 'getMinimizedState',
    // Without a job the null must go past `minimizedState`, which would try to build a state out
    // of nothing.
    shape: (state) => (state ? minimizedState(state) : null),
  }),
];

/**
 * A list that is left out becomes empty, so the functions behind it need no test for undefined.
 * Its entries are plain strings and are not compared with the known check keys.
 */
const checkKeys = z.array(z.string()).default([]);

const checkedEndpoints: BridgeEndpoint[] = [
  workEndpoint({
    url: 'uploadGCodeWithCheck',
    job: 'sends',
    description: "Sends the current job to the device when the device's checks let it",
    timeoutMs: LONG_WORK_MS,
    throws: uploadChecks,
    request: z.object({ autoStart: z.int().default(0), ignoreKeys: checkKeys }),
    response: z.object({
      success: z.int(),
      failKey: z.string().optional(),
      code: z.string().optional(),
      message: z.string().optional(),
    }),
    // An empty request arrives as `autoStart` 0 and an empty `ignoreKeys`: nothing is started by
    // itself and no check is skipped.
    run: (wishes) => uploadGuarded(currentExt(), wishes),
  }),
  workEndpoint({
    url: 'checkDeviceConfig',
    description: 'Runs the checks of an action, such as "uploadGCode", without the action',
    throws: [...connectionGuard, 'COMMON_CLOUD_ONLY', ...jobChecks, 'LR_NO_BACKGROUND'],
    request: z.object({ configKey: z.string().min(1), ignoredKeys: checkKeys }),
    response: z.object({ canUpload: z.int(), failedKey: z.string(), code: z.string().optional() }),
    // An empty `configKey` is already rejected by the schema, so a missing action cannot pass for
    // one without checks.
    run: ({ configKey, ignoredKeys }) => checkDeviceConfig(currentExt(), configKey, ignoredKeys),
  }),
  workEndpoint({
    url: 'debugUploadGCodeChecks',
    description: 'The result of every check of an upload',
    response: z.object({
      keys: z.array(z.string()),
      checks: z.array(
        z.object({ key: z.string(), blocked: z.boolean().nullable(), error: z.string().optional() }),
      ),
    }),
    // Unlike the two entries above it takes no keys to ignore. A check's `blocked` may be null, so
    // a reader has to tell three outcomes apart.
    run: () => debugUploadChecks(currentExt()),
  }),
];

/** The job of the current device, as the native job screens control it. */
export const processingEndpoints: BridgeEndpoint[] = [
  ...programEndpoints,
  ...jobEndpoints,
  ...minimizedEndpoints,
  ...checkedEndpoints,
];
