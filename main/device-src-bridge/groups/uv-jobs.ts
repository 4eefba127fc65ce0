/*
 * Offers the bridge endpoints for the jobs of a UV printer: commands to a job, the resumption
 * after a power loss, and two questions about a design. Commands look for the printer by the id of
 * the job, not by what the screen shows. The resumption has two steps that share the notes in
 * `interrupted`, so the first must come before the second on the same printer. The 3D preview is
 * the only one here that checks an `ok` itself and throws when it is missing.
 */
import * as z from 'zod';
import { BusinessError } from '@/common/business-error';
import {
  requireExtOfTask,
  requireExtToStop,
  requireExtWithCapability,
} from '@/main/device-src-bridge/core/device-access';
import { assertExtMethod, callEndpoint, workEndpoint } from '../core/call';
import type { BridgeEndpoint } from '../core/registry';
import { connectionGuard, LONG_WORK_MS, optionalName } from '../core/schemas';
import {
  asText,
  flag,
  list,
  number,
  optionalNumber,
  optionalText,
  record,
  type Shape,
  text,
  wrapped,
} from '../core/shapes';
import { resumedService } from './uv-tasks';

/**
 * Shared by pausing and cancelling, for which the id may be left out.
 */
const toStop = z.object({ id: optionalName });
/**
 * Limits the search for a printer to stop, and is also handed to the endpoints that end a job or
 * an upload.
 */
const models = ['PV220'];
/**
 * The second argument is a function, so a printer to stop is looked for only when
 * `requireExtOfTask` asks for that.
 */
const stopped = (taskId?: string) => requireExtOfTask(taskId, () => requireExtToStop(...models));

const commandEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    url: 'pv/pauseProcessing',
    description: 'Pauses a job, by default the one that the printer is at',
    throws: connectionGuard,
    request: toStop,
    target: ({ id }) => stopped(id),
    method: 'pauseProcessing',
    // Without an id the method gets undefined and so learns that no particular job was named.
    args: ({ id }) => [id],
  }),
  callEndpoint({
    url: 'pv/continueProcess',
    begins: true,
    description: 'Goes on with a job; refused with "-2103" while the heads are too hot',
    throws: connectionGuard,
    request: z.object({ id: z.string().optional() }),
    // No fallback is given here, unlike for pausing and cancelling: going on with a job sets a
    // machine to work, while the others halt it.
    target: ({ id }) => requireExtOfTask(id),
    method: 'continueProcess',
    args: ({ id }) => [id],
  }),
  callEndpoint({
    url: 'pv/cancelProcessing',
    job: 'ends job',
    models,
    description: 'Cancels a job, by default the one that the printer is at and any that is being started',
    throws: connectionGuard,
    request: toStop,
    target: ({ id }) => stopped(id),
    method: 'cancelProcessing',
    args: ({ id }) => [id],
  }),
  callEndpoint({
    url: 'pv/cancelUploadRipSource',
    job: 'ends upload',
    models,
    description: 'Withdraws a job that is on its way to the printer',
    request: z.object({ taskId: z.string() }),
    // The id is required in this request, yet the same fallback is handed over as for the other
    // calls that stop something.
    target: ({ taskId }) => stopped(taskId),
    method: 'cancelUploadRipSource',
    args: ({ taskId }) => [taskId],
  }),
];

/** A power loss usually interrupts the jobs of all printers, but the screen shows only one of them. */
const interrupted = resumedService();

/**
 * Prepared on A, the work can't be started on B: `toGoOn` finds a note for A but none for B and
 * throws `CANCELLED`. As `interrupted` was made without a name, both methods are looked up on the
 * device itself and not on one of its members.
 */
const resumeEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    url: 'pv/prepareResume',
    job: 'prepares',
    description: 'Makes a job ready that a power loss has cut off; the print information is its own then',
    timeoutMs: LONG_WORK_MS,
    response: z.object({ success: z.boolean(), reason: z.string() }),
    target: interrupted.toBegin,
    method: 'prepareResume',
    shape: record({ success: flag, reason: text }),
  }),
  callEndpoint({
    url: 'pv/startPowerDownResume',
    begins: true,
    description: 'Goes on with it as a new job',
    timeoutMs: LONG_WORK_MS,
    response: z.object({ started: z.boolean(), reason: z.string(), taskId: z.string() }),
    target: interrupted.toGoOn,
    method: 'startPowerDownResume',
    shape: record({ started: flag, reason: text, taskId: text }),
  }),
];

const place = z.object({ x: z.number(), y: z.number(), width: z.number(), height: z.number() });

/** Lengths are in mm. Files are relative to `baseDir`. */
const previewElement = z.object({
  id: z.string().optional(),
  index: z.int(),
  zOrder: z.number(),
  modeType: z.int(),
  inkMode: z.string(),
  printPos: place,
  depth: z.number(),
  shrinkMm: z.number().optional(),
  inverted: z.boolean(),
  edge: z.object({ chamfer: z.string(), widthMm: z.number() }).optional(),
  files: z.object({ color: z.string(), depth: z.string().optional(), svgPath: z.string().optional() }),
});

/**
 * Stands apart so that `edge` below can decide first whether there is anything to read.
 */
const readEdge = record({ chamfer: text, widthMm: number });

/**
 * The annotated type ties this reader to the schema: if a field changes its type in only one of
 * them, the compiler can object.
 */
const readPreviewElement: Shape<z.infer<typeof previewElement>> = record({
  // An empty id counts as none, so elements can't be mixed up by sharing the empty text.
  id: (value) => optionalText(value) || undefined,
  index: number,
  zOrder: number,
  // A missing mode becomes 1. With `??` a mode of 0 would be kept, which `||` would replace.
  modeType: (value) => optionalNumber(value) ?? 1,
  inkMode: asText,
  printPos: record({ x: number, y: number, width: number, height: number }),
  depth: number,
  // Only a real shrinkage is passed on: 0.2 stays 0.2, while 0 and -1 become undefined.
  shrinkMm: (value) => (number(value) > 0 ? number(value) : undefined),
  inverted: flag,
  // Without this test, an element with no edge would be given one made of fallback values.
  edge: (value) => (value ? readEdge(value) : undefined),
  files: record({ color: text, depth: optionalText, svgPath: optionalText }),
});

/**
 * The answer is only cast to this type and not checked, hence the optional fields and the unknown
 * `data`.
 */
interface PreviewAnswer {
  ok?: boolean;
  code?: string;
  msg?: string;
  data?: unknown;
}

const designEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    url: 'pv/getInkModeFromVyx',
    description: 'The inks of a design: one mode, "MIXED", or the empty text',
    request: z.object({
      vyxPath: z.string(),
      canvasId: z.string(),
      elementIds: z.array(z.string()).optional(),
    }),
    response: z.object({ inkMode: z.string() }),
    method: 'getInkModeFromVyx',
    // The method takes the request as a single object.
    args: (design) => [design],
    shape: wrapped('inkMode', text),
  }),
  workEndpoint({
    url: 'pv/preview3d/prepare',
    description: 'Draws a design for the 3D preview; answers what it consists of, from the bottom',
    request: z.object({
      vyxPath: z.string().min(1),
      canvasId: z.string().min(1),
      elementIds: z.array(z.string()).optional(),
      livePreview: z.boolean().default(true),
    }),
    response: z.object({ baseDir: z.string(), elements: z.array(previewElement) }),
    // The device is chosen by its capability first, and only then is the method looked up on it.
    async run(request) {
      const ext = await requireExtWithCapability('preview3d.prepare', ['PV220']);
      const prepare = assertExtMethod(ext, 'preview3d.prepare');
      // A null answer becomes an empty object, so `ok` is undefined and the call fails below like
      // a refusal.
      const { ok, code, msg, data } = ((await prepare(request)) ?? {}) as PreviewAnswer;
      // Empty texts are replaced as well. An answer of `{ ok: false, code: '', msg: 'no file' }`
      // throws "PV220_PREVIEW_EXPORT_FAILED" with the message "no file".
      if (!ok)
        throw new BusinessError(code || 'PV220_PREVIEW_EXPORT_FAILED', msg || 'preview3d prepare failed');
      // Reached only after a success; `data` gets its form here, element by element.
      return record({ baseDir: text, elements: list(readPreviewElement) })(data);
    },
  }),
];

/** The endpoints with the prefix "pv/" for jobs of the UV printer. */
export const uvJobEndpoints: BridgeEndpoint[] = [...commandEndpoints, ...resumeEndpoints, ...designEndpoints];
