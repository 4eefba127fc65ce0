import * as z from 'zod';
import { BusinessError, type CheckKey } from '@/common/business-error';
import { assertExtMethod, callEndpoint, workEndpoint } from '../core/call';
import { requireExt } from '../core/device-access';
import type { BridgeEndpoint } from '../core/registry';
import { nameRunningUpdate } from '../core/running-update';
import { freeFormRecord } from '../core/schemas';
import { list, optionalFlag, optionalNumber, optionalText, record, text, wrapped } from '../core/shapes';

/** New glyphs for a material's name take a while to be made and loaded. */
const MATERIAL_TIMEOUT = 120_000;

const mode = z.enum(['hotpress', 'hotbake', 'hotsublimation', 'vacuum', 'vacuumsublimation']);
const language = z.enum(['EN', 'CH', 'FR', 'DE', 'ES', 'IT', 'PT', 'NL', 'PL', 'JP']);
const throws: CheckKey[] = ['COMMON_BUSY'];

const fontSize = { materialFontSize: z.number().optional(), fontSizeLatched: z.boolean().optional() };
const fontSizeShape = { materialFontSize: optionalNumber, fontSizeLatched: optionalFlag };

/** The heat press: its materials and settings, and the distance of its vacuum former. */
export const ew550Endpoints: BridgeEndpoint[] = [
  callEndpoint({
    url: 'ew/startVacuumCalibration',
    description: 'Begins to calibrate the distance; steps and result come as pushes',
    throws,
    request: z.object({ mode: z.enum(['manual', 'auto', 'auto+manual']) }),
    method: 'startVacuumCalibration',
    args: ({ mode }) => [mode],
  }),
  callEndpoint({
    url: 'ew/autoSetVacuumCalibration',
    description: 'The machine finds the distance by itself',
    method: 'autoSetVacuumCalibration',
  }),
  callEndpoint({
    url: 'ew/setVacuumCalibrationDistance',
    description: 'Sets the distance, 0 to 10 mm',
    request: z.object({ distance: z.number() }),
    method: 'setVacuumCalibrationDistance',
    args: ({ distance }) => [distance],
  }),
  callEndpoint({
    url: 'ew/confirmVacuumCalibration',
    description: 'Keeps the distance that was set',
    method: 'confirmVacuumCalibration',
  }),
  callEndpoint({
    url: 'ew/cancelVacuumCalibration',
    description: 'Ends the calibration',
    method: 'cancelVacuumCalibration',
  }),

  workEndpoint({
    url: 'ew/clearDeviceData',
    description: 'Brings the machine back to how it left the factory',
    throws: [...throws, 'COMMON_RESET_FAIL'],
    async run() {
      const isDone = await assertExtMethod(requireExt(), 'clearDeviceData')();
      if (!isDone) throw new BusinessError('COMMON_RESET_FAIL', 'the machine has not forgotten everything');
      return null;
    },
  }),
  callEndpoint({
    url: 'ew/setDeviceInfo',
    description: 'Changes some of the machine’s settings',
    request: z.object({ info: freeFormRecord }),
    method: 'setDeviceInfo',
    args: ({ info }) => [info],
  }),
  callEndpoint({
    url: 'ew/setParamChangeConfirm',
    description: 'Whether the machine asks before it changes a parameter',
    request: z.object({ paramChangeConfirm: z.boolean() }),
    method: 'setParamChangeConfirm',
    args: ({ paramChangeConfirm }) => [paramChangeConfirm],
  }),
  callEndpoint({
    url: 'ew/setLanguage',
    description: 'The language of the machine’s screen',
    request: z.object({ language }),
    method: 'setLanguage',
    args: (request) => [request.language],
  }),
  callEndpoint({
    url: 'ew/setTemperatureUnit',
    description: 'Celsius or Fahrenheit',
    request: z.object({ temperatureUnit: z.enum(['C', 'F']) }),
    method: 'setTemperatureUnit',
    args: ({ temperatureUnit }) => [temperatureUnit],
  }),
  callEndpoint({
    url: 'ew/ensureIdle',
    description: 'Fails while the machine is at work',
    throws,
    method: 'ensureIdle',
  }),
  callEndpoint({
    url: 'ew/refreshDeviceInfo',
    description: 'Reads everything from the machine anew',
    method: 'initDeviceInfo',
  }),

  callEndpoint({
    url: 'ew/setProcessConfigs',
    description: 'Changes the configuration of a mode',
    request: z.object({ parType: mode, configs: freeFormRecord }),
    method: 'setProcessConfigs',
    args: ({ parType, configs }) => [parType, configs],
  }),
  callEndpoint({
    url: 'ew/setAutoStart',
    description: 'Whether a mode starts by itself; vacuum forming always waits for its user',
    request: z.object({ type: mode.exclude(['vacuum']), autoStart: z.boolean() }),
    method: 'setAutoStart',
    args: ({ type, autoStart }) => [type, autoStart],
  }),
  callEndpoint({
    url: 'ew/setFramePreHeatTime',
    description: 'How long vacuum sublimation warms the frame, in the machine’s own unit',
    request: z.object({ framePreHeatTime: z.number() }),
    method: 'setFramePreHeatTime',
    args: ({ framePreHeatTime }) => [framePreHeatTime],
  }),
  callEndpoint({
    url: 'ew/setSelect',
    description: 'Chooses one of the favourite materials',
    request: z.object({ type: mode, select: z.int() }),
    method: 'setSelect',
    args: ({ type, select }) => [type, select],
  }),
  callEndpoint({
    url: 'ew/setSelectAndConfig',
    description: 'Chooses a material and changes some; 11 adds a new one',
    timeoutMs: MATERIAL_TIMEOUT,
    request: z.object({ type: mode, select: z.int(), material: z.array(freeFormRecord) }),
    method: 'setSelectAndConfig',
    args: ({ type, select, material }) => [type, select, material],
  }),
  callEndpoint({
    url: 'ew/deleteMaterial',
    description: 'Deletes a material',
    timeoutMs: MATERIAL_TIMEOUT,
    request: z.object({ type: mode, id: z.int() }),
    method: 'deleteMaterial',
    args: ({ type, id }) => [type, id],
  }),

  callEndpoint({
    url: 'ew/updateFirmware',
    description: 'The machine fetches and installs what a check has found; its progress comes as pushes',
    throws,
    request: z.object({ updateInfo: freeFormRecord }),
    method: 'updateFirmware',
    args: ({ updateInfo }) => [updateInfo],
    mapError: nameRunningUpdate,
  }),
  callEndpoint({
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
  callEndpoint({
    url: 'ew/getFontSizeState',
    description: 'The text size of the material list; absent fields mean firmware with a single one',
    response: z.object(fontSize),
    method: 'getFontSizeState',
    shape: record(fontSizeShape),
  }),
  callEndpoint({
    url: 'ew/charsNeedingSupplement',
    description: 'The characters of a name that the machine’s own font lacks',
    request: z.object({ text: z.string() }),
    response: z.object({ chars: z.array(z.string()) }),
    method: 'charsNeedingSupplement',
    args: (request) => [request.text],
    shape: wrapped('chars', list(text)),
  }),
];
