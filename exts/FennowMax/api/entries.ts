import type { ApiEntry, DeviceRequest } from '@/ext-framework/contract/device-api';
import { announceOrder } from '@/ext-framework/processing/delivery/announce-order';
import { readTaskId } from './answers';
import type { FennowApis } from './requests';

export type Entry = ApiEntry<keyof FennowApis>;

export type Fields = Partial<Entry>;
export type Step = Omit<ApiEntry, 'name'>;

/** How one protocol asks for the parts of the machine. */
export interface PartRequests {
  /** A part around the head, by its type. */
  part(type: string, data?: object): Step;
  head(action: string): Step;
  configs(keys: readonly string[]): Step;
}

const CONFIG_KEYS = [
  'fillLightBrightness',
  'purifierTimeout',
  'workingMode',
  'flameLevelHLSelect',
  'airassistCut',
  'airassistGrave',
  'EXTPurifierTimeout',
  'purifierSpeed',
  'purifierBlockAlarm',
  'beepEnable',
  'gapCheck',
  'taskId',
  'isAbnormalShakingMachine',
  'flameLevel1ValueH',
  'flameLevel1ValueL',
];
/** What is read together with the machine's own information. */
export const userConfigKeys: readonly string[] = CONFIG_KEYS;

export const userConfig = (kv: readonly string[]) => ({ alias: 'config', type: 'user', kv });

/** For steps whose results belong together. */
export const mergeAnswers = (answers: object[]): object => Object.assign({}, ...answers);

/** Some models of the machine take long to answer for a part that is missing. */
const PART_MS = 6000;

type Read = ApiEntry['transformResult'];

/** What is open, fitted or plugged in, and whether the head is homing. */
export function connectInfo(
  { part, head, configs }: PartRequests,
  reads: readonly (readonly [type: string, read: Read])[],
  readHoming: Read,
): Entry {
  const one = { timeout: PART_MS, isOptional: true };
  return {
    name: 'connectInfo',
    list: [
      ...reads.map(([type, read]) => ({ ...part(type), ...one, transformResult: read })),
      { ...head('is_homeing'), ...one, transformResult: readHoming },
      { ...configs(['taskId']), transformResult: readTaskId },
    ],
    transformResult: mergeAnswers,
  };
}

// Programs.

/** A program is given as the body, as its field `gcode`, or as a file that is packed already. */
export function programOf({ data, gcode }: DeviceRequest): unknown {
  if (typeof data === 'string') return data;
  return typeof gcode === 'string' && gcode ? gcode : data;
}

/**
 * For frames and marks, which are sent in a moment: until their answer is given up no stop is confirmed, and the usual limit
 * leaves time for the package of a job. What the old protocol takes for them is not known.
 */
export const shortProgram = ({ useNewProtocol }: { useNewProtocol?: boolean }): DeviceRequest =>
  useNewProtocol ? { timeout: 30_000 } : {};

/** From this step on the machine may begin. */
export function order(request: DeviceRequest): DeviceRequest {
  announceOrder(request);
  return { ...request, data: {} };
}
