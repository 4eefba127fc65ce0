/*
 * Describes the heat press's calls as a table of data; building it sends nothing to a machine.
 * `pressEndpoint` takes a url, the name of the machine's method and, where the call carries
 * values, a schema for the request and an `args` function that puts the parsed fields into the
 * order the method expects. On the way back, `shape` turns the method's answer into what
 * `response` describes. The calibration entries also have a `target`, taken from one shared
 * `calibratedMachine()`, so starting, setting and confirming go through the same pair of
 * functions. The exported array does nothing until its endpoints are registered.
 */
import * as z from 'zod';
import { BusinessError, type CheckKey } from '@/common/business-error';
import { endpointOf } from '../core/call';
import type { BridgeEndpoint } from '../core/registry';
import { nameRunningUpdate } from '../core/running-update';
import { freeFormRecord } from '../core/schemas';
import { list, optionalFlag, optionalNumber, optionalText, record, text, wrapped } from '../core/shapes';
import { calibratedMachine } from './calibrated-machine';

/**
 * Bound once to the model key, so the entries below can't differ in it.
 */
const pressEndpoint = endpointOf('EW550');
/** On a press, each of the steps may be the first one. */
const { toCalibrate, toStore } = calibratedMachine();

/** For a new material name the press needs new letters, which take a while to be made and loaded. */
const MATERIAL_TIMEOUT = 120_000;

/**
 * The working modes that the settings and material calls accept; another string fails in the
 * schema. The `mode` of `startVacuumCalibration` is a different set of values, and the parameter
 * of that name in its `args` hides this constant there.
 */
const mode = z.enum(['hotpress', 'hotbake', 'hotsublimation', 'vacuum', 'vacuumsublimation']);
/**
 * Exact and in upper case: 'EN' passes, 'en' is refused.
 */
const language = z.enum(['EN', 'CH', 'FR', 'DE', 'ES', 'IT', 'PT', 'NL', 'PL', 'JP']);
/**
 * Shared by several entries, so a key added here is declared for all of them. `clearDeviceData`
 * spreads it into a new array to add its own key without changing the others.
 */
const throws: CheckKey[] = ['COMMON_BUSY'];

/**
 * The schema half of two fields that both font endpoints return; the next constant is the half
 * that reads them from the machine's answer. A new field has to go into both, under the same name.
 */
const fontSize = { materialFontSize: z.number().optional(), fontSizeLatched: z.boolean().optional() };
const fontSizeShape = { materialFontSize: optionalNumber, fontSizeLatched: optionalFlag };

/**
 * The heat press: its materials and settings, and the distance of its vacuum former. Changing the pressing settings also
 * counts as `begins`: when a delayed call arrives after the phone's sleep, somebody may have set them at the press.
 */
export const ew550Endpoints: BridgeEndpoint[] = [
  pressEndpoint({
    url: 'ew/startVacuumCalibration',
    begins: true,
    description: 'Begins to calibrate the distance; steps and result come as pushes',
    throws,
    request: z.object({ mode: z.enum(['manual', 'auto', 'auto+manual']) }),
    target: toCalibrate,
    method: 'startVacuumCalibration',
    // The result is a list of positional arguments, even for a single value: { mode: 'auto' }
    // becomes ['auto'].
    args: ({ mode }) => [mode],
  }),
  pressEndpoint({
    url: 'ew/autoSetVacuumCalibration',
    begins: true,
    description: 'The machine finds the distance by itself',
    target: toStore,
    method: 'autoSetVacuumCalibration',
  }),
  pressEndpoint({
    url: 'ew/setVacuumCalibrationDistance',
    begins: true,
    description: 'Sets the distance, 0 to 10 mm',
    request: z.object({ distance: z.number() }),
    target: toStore,
    method: 'setVacuumCalibrationDistance',
    // Passed on in millimetres without conversion, so 2.5 becomes [2.5].
    args: ({ distance }) => [distance],
  }),
  pressEndpoint({
    url: 'ew/confirmVacuumCalibration',
    description: 'Keeps the distance that was set',
    target: toStore,
    method: 'confirmVacuumCalibration',
  }),
  pressEndpoint({
    url: 'ew/cancelVacuumCalibration',
    description: 'Ends the calibration',
    method: 'cancelVacuumCalibration',
  }),

  pressEndpoint({
    url: 'ew/clearDeviceData',
    begins: true,
    description: 'Brings the machine back to how it left the factory',
    throws: [...throws, 'COMMON_RESET_FAIL'],
    response: z.null(),
    method: 'clearDeviceData',
    // The method reports failure by its answer, not just by throwing. A falsy answer, so also
    // undefined when nothing comes back, becomes COMMON_RESET_FAIL, which is why `throws` lists
    // that key. A truthy one is dropped and replaced by null, as `response` demands.
    shape(isDone) {
      if (!isDone) throw new BusinessError('COMMON_RESET_FAIL', 'the machine has not forgotten everything');
      return null;
    },
  }),
  pressEndpoint({
    url: 'ew/setDeviceInfo',
    description: 'Changes some of the machine’s settings',
    request: z.object({ info: freeFormRecord }),
    method: 'setDeviceInfo',
    // The record is one argument and is not spread into several, so the method gets all changed
    // settings in a single call.
    args: ({ info }) => [info],
  }),
  pressEndpoint({
    url: 'ew/setParamChangeConfirm',
    description: 'Whether the machine asks before it changes a parameter',
    request: z.object({ paramChangeConfirm: z.boolean() }),
    method: 'setParamChangeConfirm',
    args: ({ paramChangeConfirm }) => [paramChangeConfirm],
  }),
  pressEndpoint({
    url: 'ew/setLanguage',
    description: 'The language of the machine’s screen',
    request: z.object({ language }),
    method: 'setLanguage',
    // Read through `request`, because a destructured `language` would hide the schema of the same
    // name.
    args: (request) => [request.language],
  }),
  pressEndpoint({
    url: 'ew/setTemperatureUnit',
    description: 'Celsius or Fahrenheit',
    request: z.object({ temperatureUnit: z.enum(['C', 'F']) }),
    method: 'setTemperatureUnit',
    args: ({ temperatureUnit }) => [temperatureUnit],
  }),
  pressEndpoint({
    url: 'ew/ensureIdle',
    description: 'Fails while the machine is at work',
    throws,
    method: 'ensureIdle',
  }),
  pressEndpoint({
    url: 'ew/refreshDeviceInfo',
    description: 'Reads everything from the machine anew',
    method: 'initDeviceInfo',
  }),

  pressEndpoint({
    url: 'ew/setProcessConfigs',
    begins: true,
    description: 'Changes the configuration of a mode',
    request: z.object({ parType: mode, configs: freeFormRecord }),
    method: 'setProcessConfigs',
    // The mode comes first, then its settings. This request calls the mode `parType` where the
    // neighbouring ones say `type`; the name is part of what callers send, so renaming it would
    // break them.
    args: ({ parType, configs }) => [parType, configs],
  }),
  pressEndpoint({
    url: 'ew/setAutoStart',
    // Decided for each request: { autoStart: true } counts as beginning something, since the press
    // may then start by itself, while { autoStart: false } does not. A constant true would treat
    // switching off like switching on.
    begins: ({ autoStart }) => autoStart,
    description: 'Whether a mode starts by itself; vacuum forming always waits for its user',
    request: z.object({ type: mode.exclude(['vacuum']), autoStart: z.boolean() }),
    method: 'setAutoStart',
    // `type` can't be 'vacuum' here, as the request schema has already refused it.
    args: ({ type, autoStart }) => [type, autoStart],
  }),
  pressEndpoint({
    url: 'ew/setFramePreHeatTime',
    begins: true,
    description: 'How long vacuum sublimation warms the frame, in the machine’s own unit',
    request: z.object({ framePreHeatTime: z.number() }),
    method: 'setFramePreHeatTime',
    // No conversion takes place, so the caller must already use the machine's unit: 30 arrives as
    // 30.
    args: ({ framePreHeatTime }) => [framePreHeatTime],
  }),
  pressEndpoint({
    url: 'ew/setSelect',
    begins: true,
    description: 'Chooses one of the favourite materials',
    request: z.object({ type: mode, select: z.int() }),
    method: 'setSelect',
    // `select` is a whole number, so 1.5 fails in the schema. Its range isn't checked there.
    args: ({ type, select }) => [type, select],
  }),
  pressEndpoint({
    url: 'ew/setSelectAndConfig',
    begins: true,
    description: 'Chooses a material and changes some; 11 adds a new one',
    timeoutMs: MATERIAL_TIMEOUT,
    request: z.object({ type: mode, select: z.int(), material: z.array(freeFormRecord) }),
    method: 'setSelectAndConfig',
    // The number 11 gets no special treatment here; it travels like any other choice and the
    // method gives it its meaning. For example, { type: 'hotpress', select: 11, material: [m] }
    // becomes ['hotpress', 11, [m]]. The list stays one argument, even if it is empty.
    args: ({ type, select, material }) => [type, select, material],
  }),
  pressEndpoint({
    url: 'ew/deleteMaterial',
    begins: true,
    description: 'Deletes a material',
    timeoutMs: MATERIAL_TIMEOUT,
    request: z.object({ type: mode, id: z.int() }),
    method: 'deleteMaterial',
    // The mode goes along with the id, so the method is told both which mode is meant and which
    // material.
    args: ({ type, id }) => [type, id],
  }),

  pressEndpoint({
    url: 'ew/updateFirmware',
    begins: true,
    description: 'The machine fetches and installs what a check has found; its progress comes as pushes',
    throws,
    request: z.object({ updateInfo: freeFormRecord }),
    method: 'updateFirmware',
    // The result of the check is handed over as one argument, in the form the caller received it.
    // Callers should therefore keep that record whole instead of building their own.
    args: ({ updateInfo }) => [updateInfo],
    mapError: nameRunningUpdate,
  }),
  pressEndpoint({
    url: 'ew/getFontCapability',
    description: 'Whether names may have characters that the machine’s own font lacks',
    response: z.object({
      supported: z.boolean(),
      reason: z.string().optional(),
      presetFingerprint: z.string().optional(),
      localFingerprint: z.string().optional(),
      activeSeq: z.number().optional(),
      glyphCount: z.number().optional(),
      firmwareVersion: z.string().optional(),
      minFirmwareVersion: z.string().optional(),
      ...fontSize,
    }),
    method: 'getFontCapability',
    shape: record({
      supported: Boolean,
      reason: optionalText,
      presetFingerprint: optionalText,
      localFingerprint: optionalText,
      activeSeq: optionalNumber,
      glyphCount: optionalNumber,
      firmwareVersion: optionalText,
      minFirmwareVersion: optionalText,
      ...fontSizeShape,
    }),
  }),
  pressEndpoint({
    url: 'ew/getFontSizeState',
    description: 'The text size of the material list; absent fields mean firmware with a single one',
    response: z.object(fontSize),
    method: 'getFontSizeState',
    shape: record(fontSizeShape),
  }),
  pressEndpoint({
    url: 'ew/charsNeedingSupplement',
    description: 'The characters of a name that the machine’s own font lacks',
    request: z.object({ text: z.string() }),
    response: z.object({ chars: z.array(z.string()) }),
    method: 'charsNeedingSupplement',
    // The bare list that the method returns is put under a key: ['é'] becomes { chars: ['é'] },
    // and an empty list means that nothing has to be supplemented.
    args: (request) => [request.text],
    shape: wrapped('chars', list(text)),
  }),
];
