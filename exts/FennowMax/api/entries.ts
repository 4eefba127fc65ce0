import type { ApiEntry, DeviceRequest } from '@/ext-framework/contract/device-api';
import { announceOrder } from '@/ext-framework/processing/delivery/announce-order';
import { parseOffsetText } from '../calibration/offsets';
import { readTaskId } from './answers';
import type { FennowApis } from './requests';

export type Entry = ApiEntry<keyof FennowApis>;

export type Fields = Partial<Entry>;
export type Step = Omit<ApiEntry, 'name'>;

export const get = (name: Entry['name'], url: string, fields: Fields = {}): Entry => ({
  name,
  url,
  ...fields,
});

/** The requests for the machine's parts in one of the protocols. */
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

/** For steps whose answers form one record. */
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

type Question = (name: Entry['name'], about: string, fields?: Fields) => Entry;

/** Questions for the parts and the head that are the same in both protocols, apart from their form. */
export function sharedQuestions(askPart: Question, askHead: Question): Entry[] {
  const data = { action: 'get' };
  return [
    askPart('getTemperature', 'Z_ntc_temp', { data, transformResult: ({ value }) => value }),
    askPart('isCover', 'gap', { data, transformResult: ({ state }) => state === 'on' }),

    askPart('getHeadPosition', 'position', { data: { aix: 'all', datatype: 'absolute' } }),
    askPart('measure', 'workhead_ZHeight', { data, timeout: 15_000, does: 'move' }),
    askPart('getProcessHeadType', 'workhead_ID', { data }),
    askPart('getAttitude', 'attitude', { data }),
    askHead('isResetInterrupt', 'getResetInterrupt', {
      timeout: 6000,
      transformResult: ({ resetinterrupt }) => resetinterrupt,
    }),
    askHead('isHomingZ', 'is_homeing', { timeout: 6000, transformResult: ({ state }) => state === 1 }),
    askHead('getValueZ', 'get_coord', { transformResult: ({ z }) => z }),

    // Its calibration.
    askPart('getSnCode', 'crossred_Offset', {
      timeout: 10_000,
      transformResult: (answer) => answer?.sn || false,
    }),
    askPart('getOffset', 'crossred_Offset', {
      timeout: 10_000,
      transformResult: (answer) => answer?.value != null && parseOffsetText(answer.value),
    }),
  ];
}

// Programs.

/** A program is given as the body, as its field `gcode`, or as a file that is packed already. */
export function programOf({ data, gcode }: DeviceRequest): unknown {
  if (typeof data === 'string') return data;
  return typeof gcode === 'string' && gcode ? gcode : data;
}

/**
 * For frames and marks. No stop is confirmed before their transfer is answered or given up, so they get a shorter limit than
 * the package of a job. With the old protocol the usual limit stays, as nobody knows how long such a transfer takes there.
 */
export const shortProgram = ({ useNewProtocol }: { useNewProtocol?: boolean }): DeviceRequest =>
  useNewProtocol ? { timeout: 30_000 } : {};

/** To be called in the step from which on the machine may begin. */
export function order(request: DeviceRequest): DeviceRequest {
  announceOrder(request);
  return { ...request, data: {} };
}
