/*
 * Declares the calls for one machine model: measuring material, taking and correcting pictures,
 * testing the inkjet head, and moving or configuring the machine. A row checks the request with
 * its schema, spreads `args` into the named method and brings the result into the response's form
 * with `shape`. Results that several calls share, such as a measurement or a photo, have one
 * schema and one reader that must change together. Calls that correct pictures are built by
 * `wrapCameraCorrect`, which gives them a long time limit and one translation of errors. The three
 * calls that follow a flame alarm are generated from a small table.
 */
import * as z from 'zod';
import { BusinessError } from '@/common/business-error';
import { type CallEndpoint, endpointOf } from '../core/call';
import { requireExtOnFire } from '../core/device-access';
import type { BridgeEndpoint } from '../core/registry';
import { nameRunningUpdate } from '../core/running-update';
import { freeFormRecord, LONG_WORK_MS } from '../core/schemas';
import { flag, list, number, numberOr, record, text, textOrNull, wrapped } from '../core/shapes';

const gavroEndpoint = endpointOf('CM420');

const languages = z.enum(['EN', 'CH', 'FR', 'DE', 'ES', 'IT', 'PT', 'NL', 'PL', 'JP']);
const lights = z.enum(['far', 'near', 'left', 'right']);
const axis = z.enum(['ALL', 'Z']);
const vibration = z.enum(['vertical', 'crosswise']);

/** Lengths in mm. */
const point = z.object({ x: z.number(), y: z.number() });
const position = point.extend({ z: z.number() });
const area = point.extend({ width: z.number(), height: z.number() });

// Measuring.

const VARIANTS = ['ok', 'nozzle', 'zAxisOptic', 'objectTooThick'] as const;
/**
 * Derived from the list, so a variant is added in one place, for the schema, the type and the
 * reader alike.
 */
type Variant = (typeof VARIANTS)[number];

const distanceResult = z.object({
  code: z.number(),
  distance: z.number(),
  thickness: z.number(),
  diagnosis: z.object({ variant: z.enum(VARIANTS), code: z.number() }),
});
/**
 * The type argument ties the reader to the schema: a field added to `distanceResult` and forgotten
 * here does not compile.
 */
const distanceShape = record<z.input<typeof distanceResult>>({
  code: numberOr(-1),
  distance: number,
  thickness: number,
  diagnosis: record({
    // Takes only variants from the list; an unknown or missing one becomes 'ok', so the answer
    // still fits the schema's enum. The diagnosis' own `code` is read separately and is not
    // changed by this. `find` returns the listed value, which spares a cast.
    variant: (value): Variant => VARIANTS.find((known) => known === value) ?? 'ok',
    code: number,
  }),
});

const measuringEndpoints: BridgeEndpoint[] = [
  gavroEndpoint({
    url: 'cm420/accurateMeasure',
    begins: true,
    description: 'Measures how thick the material is, by default at (100, 100)',
    timeoutMs: LONG_WORK_MS,
    request: z.object({ point: point.optional() }),
    response: distanceResult,
    method: 'accurateMeasure',
    // Renamed to `at` because `point` is already the schema in this module. Without a point the
    // method gets undefined, not an empty object.
    args: ({ point: at }) => [at],
    shape: distanceShape,
  }),
  gavroEndpoint({
    url: 'cm420/selfRepairZAxis',
    begins: true,
    description: 'Works the Z axis free, and measures whether it is',
    timeoutMs: LONG_WORK_MS,
    response: distanceResult,
    method: 'selfRepairZAxis',
    shape: distanceShape,
  }),
  gavroEndpoint({
    url: 'cm420/cancelOperation',
    description: 'Ends the measurement, the area photo or the test of the inkjet head that runs',
    method: 'cancelActiveOperation',
  }),
  gavroEndpoint({
    url: 'cm420/setProcessThickness',
    description: 'How thick the material is, in mm; 0 while nobody knows',
    request: z.object({ thickness: z.number() }),
    method: 'setProcessThickness',
    args: ({ thickness }) => [thickness],
  }),
];

// Pictures.

/** If a picture could not be corrected, the native side gets the image kit's own error code for its diagnosis. */
function nameCorrectFailure(error: unknown): unknown {
  // Anything can be thrown, null included, and destructuring null would itself fail; hence the
  // empty object.
  const { name, code, message } = (error ?? {}) as { name?: unknown; code?: unknown; message?: unknown };
  // Both conditions are needed. An error of another kind, or one whose code is not a number, goes
  // on unchanged.
  if (name !== 'CameraCorrectError' || typeof code !== 'number') return error;
  // Business errors carry their code as a string, so 12 becomes '12'. An empty message is
  // replaced, too.
  return new BusinessError(String(code), String(message || 'camera correct failed'));
}

/** For calls that take or correct pictures. */
const wrapCameraCorrect = <Request extends z.ZodType, Response extends z.ZodType>(
  row: CallEndpoint<Request, Response>,
): BridgeEndpoint => gavroEndpoint({ timeoutMs: LONG_WORK_MS, ...row, mapError: nameCorrectFailure });

/**
 * `path` may be null but is not left out, so a missing picture is an explicit answer.
 */
const picture = z.object({ path: z.string().nullable() });
/**
 * The area says which part of the bed the picture shows, and `diskPath` where the file lies. Null
 * stands for no photo at all.
 */
const photo = area.extend({ diskPath: z.string() }).nullable();
const photoFields = record({ diskPath: text, x: number, y: number, width: number, height: number });
/**
 * The test comes before the reader, so that no photo gives null and not a record of empty fields.
 */
const photoShape = (value: unknown) => (value ? photoFields(value) : null);

const DISTORTION = ['k1', 'k2', 'k3', 'k4', 'k5', 'k6', 'p1', 'p2'] as const;
const CENTRE = ['cx', 'cy', 'fx', 'fy'] as const;
/**
 * Gives every name the same value, here the reader for a number, so the twelve lens values need
 * not be written out one by one.
 */
const fieldsOf = <T>(names: readonly string[], value: T) =>
  Object.fromEntries(names.map((name) => [name, value]));
/**
 * Only the picture's size is named. `catchall` lets the lens values through under their own names,
 * as long as they are numbers.
 */
const intrinsics = z
  .object({ imageWidth: z.number(), imageHeight: z.number() })
  .catchall(z.number())
  .nullable();
/**
 * Reads the names that the machine uses, with `image_width` and `image_height` in snake case. The
 * endpoint below renames these two before it answers.
 */
const intrinsicsOf = record<Record<string, number>>({
  ...fieldsOf([...CENTRE, ...DISTORTION], number),
  image_width: number,
  image_height: number,
});

/**
 * The first four rows take or correct pictures and go through `wrapCameraCorrect`. There the
 * mapper is set after the row is spread, so a row cannot replace it, whereas a row's own
 * `timeoutMs` would win over the long one.
 */
const cameraEndpoints: BridgeEndpoint[] = [
  wrapCameraCorrect({
    url: 'cm420/setBackGroundImg',
    begins: true,
    description: 'Photographs the whole bed; answers where the corrected picture lies',
    request: z.object({ showToast: z.boolean().default(true) }),
    response: picture,
    method: 'setBackGroundImg',
    args: ({ showToast }) => [showToast],
    shape: wrapped('path', textOrNull),
  }),
  wrapCameraCorrect({
    url: 'cm420/correctBgImgWithThickness',
    description: 'Corrects the last picture of the bed for another thickness, in mm',
    request: z.object({ thickness: z.number().optional() }),
    response: picture,
    method: 'correctBgImgWithThickness',
    args: ({ thickness }) => [thickness],
    shape: wrapped('path', textOrNull),
  }),
  wrapCameraCorrect({
    url: 'cm420/takeLocalPhoto',
    begins: true,
    description:
      'Photographs 90 x 120 mm from near, with their top left at the point; null when there is none',
    request: z.object({ point: point.optional(), isRefresh: z.boolean().optional() }),
    response: photo,
    method: 'takeLocalPhoto',
    // The second argument is an object even if `isRefresh` was not sent; the field is undefined
    // then.
    args: ({ point: at, isRefresh }) => [at, { isRefresh }],
    shape: photoShape,
  }),
  wrapCameraCorrect({
    url: 'cm420/fetchMultiple',
    begins: true,
    description: 'Photographs an area from near, in as many pictures as it takes; progress comes as pushes',
    request: z.object({ area: area.optional() }),
    response: photo,
    method: 'fetchMultiple',
    args: ({ area: wanted }) => [wanted],
    shape: photoShape,
  }),
  gavroEndpoint({
    url: 'cm420/getCameraCalibrationParams',
    description: 'The lens of a camera, "far" or "near"; null when the machine has no values for it',
    request: z.object({ camera: z.string() }),
    response: intrinsics,
    method: 'getCameraCalibrationParams',
    args: ({ camera }) => [camera],
    // Lifts the size out under camel case names and leaves the rest flat: `image_width: 1920`
    // becomes `imageWidth: 1920`, while `cx` or `k1` stay beside it as they are. Both sizes fall
    // back to 0, because the index type does not promise them.
    shape(value) {
      if (!value) return null;
      const { image_width: imageWidth = 0, image_height: imageHeight = 0, ...lens } = intrinsicsOf(value);
      return { ...lens, imageWidth, imageHeight };
    },
  }),
  gavroEndpoint({
    url: 'cm420/setCameraLive',
    description: 'Starts or stops the live picture of a camera',
    request: z.object({ camera: z.string(), action: z.enum(['start', 'stop']) }),
    method: 'setCameraLive',
    // The order counts: first the camera, then 'start' or 'stop'.
    args: ({ camera, action }) => [camera, action],
  }),
];

// The inkjet head.

const inkLow = z.object({ items: z.array(z.object({ color: z.string(), depleted: z.boolean() })) });

const inkjetEndpoints: BridgeEndpoint[] = [
  gavroEndpoint({
    url: 'cm420/prePrintHeadTest',
    begins: true,
    description: 'Has the inkjet head spray; with little ink the user has to agree first',
    timeoutMs: LONG_WORK_MS,
    request: z.object({ acknowledgeInkLow: z.boolean().default(false) }),
    response: z.object({ code: z.number(), distance: z.number(), inkLowConfirm: inkLow.optional() }),
    method: 'prePrintHeadTest',
    // Handed over as one object. `acknowledgeInkLow` is false unless the request says otherwise,
    // so the user's consent has to be sent expressly.
    args: (options) => [options],
    shape: record({
      code: numberOr(-1),
      distance: number,
      // Present only when the method asks for consent. It then lists the colours, for example `{
      // items: [{ color: 'white', depleted: true }] }`; in other cases the field is undefined,
      // which the optional schema allows.
      inkLowConfirm: (value) =>
        value ? record({ items: list(record({ color: text, depleted: flag })) })(value) : undefined,
    }),
  }),
  gavroEndpoint({
    url: 'cm420/getInkjetHandshake',
    description: 'The initialisation file of the inkjet head, as base64',
    response: z.object({ base64: z.string() }),
    method: 'getInkjetHandshake',
    shape: wrapped('base64', text),
  }),
  gavroEndpoint({
    url: 'cm420/setAutoCoverSwitch',
    description: 'Whether the machine takes the ink cap off by itself',
    request: z.object({ value: z.boolean() }),
    method: 'setAutoCoverSwitch',
    args: ({ value }) => [value],
  }),
];

// The machine.

const deviceEndpoints: BridgeEndpoint[] = [
  gavroEndpoint({
    url: 'cm420/startFirmwareUpdate',
    begins: true,
    description: 'Installs what "checkFirmwareHasUpdate" has answered; progress comes as pushes',
    request: z.object({ updateInfo: freeFormRecord }),
    method: 'startFirmwareUpdate',
    // The update's description is passed on as it came, without a check of its fields here.
    args: ({ updateInfo }) => [updateInfo],
    mapError: nameRunningUpdate,
  }),
  gavroEndpoint({
    url: 'cm420/syncProcessingTypes',
    description: 'What the prepared job consists of, which decides the smoke fan',
    request: z.object({ types: z.array(z.string()) }),
    method: 'syncProcessingTypes',
    // The list is a single argument, even when it is empty.
    args: ({ types }) => [types],
  }),
  gavroEndpoint({
    url: 'cm420/startWalkBorder',
    job: 'frames',
    description: 'Frames with a program of the native editor; "stopWalkBorder" ends it',
    timeoutMs: LONG_WORK_MS,
    request: z.object({ gcode: z.string().min(1) }),
    method: 'startWalkBorder',
    // The schema demands at least one character, so an empty program is refused before the machine
    // is asked to frame.
    args: ({ gcode }) => [gcode],
  }),
  gavroEndpoint({
    url: 'cm420/setConfigs',
    description: 'Changes settings of the machine',
    request: freeFormRecord,
    method: 'setConfigs',
    // The request itself is the record of settings; it is not wrapped in a field, as it is in most
    // setters here.
    args: (configs) => [configs],
  }),
  gavroEndpoint({
    url: 'cm420/setLanguage',
    description: "Language of the machine's screen",
    request: z.object({ language: languages }),
    method: 'setLanguage',
    args: ({ language }) => [language],
  }),
  gavroEndpoint({
    url: 'cm420/setTemperatureUnit',
    description: "Celsius or Fahrenheit on the machine's screen",
    request: z.object({ unit: z.enum(['C', 'F']) }),
    method: 'setTemperatureUnit',
    args: ({ unit }) => [unit],
  }),
  gavroEndpoint({
    url: 'cm420/setFillLight',
    description: 'Brightness of one of the lamps',
    request: z.object({ name: lights, brightness: z.number() }),
    method: 'setFillLight',
    // Lamp first, then brightness. The name is limited to the four lamps, but the brightness to no
    // range at this point.
    args: ({ name, brightness }) => [name, brightness],
  }),
  gavroEndpoint({
    url: 'cm420/gotoPosition',
    begins: true,
    description: 'Moves the head; answers when it has arrived',
    request: position,
    method: 'gotoPosition',
    // The whole position goes over as one object, and all three coordinates are required, so a
    // move along a single axis must still name the others.
    args: (target) => [target],
  }),
  gavroEndpoint({
    url: 'cm420/homeLaserHead',
    begins: true,
    description: 'Finds the origin; answers when it is found',
    request: z.object({ axis: axis.default('ALL') }),
    method: 'homeLaserHead',
    // Renamed because `axis` is the schema. A request without an axis homes 'ALL', by the schema's
    // default.
    args: ({ axis: which }) => [which],
  }),
  gavroEndpoint({
    url: 'cm420/startCalibrationVibration',
    begins: true,
    description: 'Calibrates the vibration of one direction, which takes minutes',
    timeoutMs: LONG_WORK_MS,
    request: z.object({ type: vibration }),
    method: 'startCalibrationVibration',
    args: ({ type }) => [type],
  }),
  gavroEndpoint({
    url: 'cm420/stopCalibrationVibration',
    description: 'Ends that calibration',
    request: z.object({ type: vibration }),
    method: 'stopCalibrationVibration',
    // Takes the same two directions as the start, so that the caller names the calibration it
    // wants to end.
    args: ({ type }) => [type],
  }),
  gavroEndpoint({
    url: 'cm420/clearDeviceData',
    begins: true,
    description: 'Resets the machine; false when it refuses',
    response: z.object({ isDone: z.boolean() }),
    method: 'clearDeviceData',
    shape: wrapped('isDone', flag),
  }),
  ...(
    [
      ['confirmAfterFlame', 'The user has seen the flame alarm'],
      ['continueProcessingAfterFlame', 'The same, and the job goes on', { begins: true }],
      ['cancelProcessingAfterFlame', 'Ends the job, and then the alarm'],
    ] as const
  ).map(([method, description, marks]) =>
    gavroEndpoint({
      url: `cm420/${method}`,
      description,
      method,
      // Replaces the usual lookup of the machine for all three calls, and runs with each of them.
      // Only going on with the job brings `marks`; for the other two these are undefined, and
      // spreading undefined adds nothing.
      target: () => requireExtOnFire('CM420'),
      ...marks,
    }),
  ),
];

/** The Gavro. The native editor creates its jobs and shows its pictures under the design. */
export const gavroEndpoints: BridgeEndpoint[] = [
  ...measuringEndpoints,
  ...cameraEndpoints,
  ...inkjetEndpoints,
  ...deviceEndpoints,
];
