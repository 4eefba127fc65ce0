/*
 * Turns requests of the native accessory pages into calls on a machine's extension and brings the
 * answers into a fixed form. The snCode of a request leads through target to the extension, on
 * which the entry's method is then called. Where an answer has declared fields, a zod schema names
 * them and a shape fills them, so that a missing value becomes an empty text, 0, null or an empty
 * list, depending on the field. Schema and shape have to be changed together. Entries that need
 * several steps do them in a run function of their own.
 */
import * as z from 'zod';
import { requireExtBySn } from '@/main/device-src-bridge/core/device-access';
import { assertExtMethod, callEndpoint, workEndpoint } from '../core/call';
import type { BridgeEndpoint } from '../core/registry';
import { accessoryHostSn } from '../core/schemas';
import { asText, flag, list, number, numberOr, numberOrNull, record, text, textOrNull } from '../core/shapes';
import { accessoriesGcodeOf } from './accessory-gcode';

const host = z.object({ snCode: accessoryHostSn });
/**
 * Takes the parsed request, of which it needs no more than snCode. Requests extended with further
 * fields can therefore use it too, and the run functions below call it directly.
 */
const target = ({ snCode }: z.output<typeof host>) => requireExtBySn(snCode);

/**
 * Schema and shape in one object, spread into the two entries that answer lists. The shape turns
 * an answer that is no array into an empty list.
 */
const accessoryList = {
  response: z.array(
    z.object({ id: z.string(), name: z.string(), type: z.string(), connectedStatus: z.string() }),
  ),
  shape: list(record({ id: asText, name: asText, type: asText, connectedStatus: asText })),
};

const accessory = { connectedStatus: asText, id: asText, name: asText };

/**
 * An unknown fanGear stays null, but an unknown fanGearControl becomes 3 and an unknown
 * fanWrokMode 0. The flag follows JavaScript truth, so the text 'false' would count as true.
 */
const readFan = record({
  ...accessory,
  fanVersion: asText,
  fanGear: numberOrNull,
  fanGearControl: numberOr(3),
  fanBuzzerEnable: flag,
  fanWrokMode: number,
});

/**
 * Texts are converted as well: ['85', null] gives [85, 0]. What yields no number becomes 0 instead
 * of being dropped, so the filters keep their positions.
 */
const toPercents = list((percent) => Number(percent) || 0);
/**
 * The native pages show an unknown value as 0, which means used up. So if the purifier reports nothing at all, the list
 * stays empty.
 */
const readFilters = (filters: unknown) => {
  // One known value is enough: [null, 40] becomes [0, 40], while [null, null] becomes an empty
  // list. The loose comparison covers undefined too, but lets a reported 0 count as known.
  const isTold = Array.isArray(filters) && filters.some((percent) => percent != null);
  return isTold ? toPercents(filters) : [];
};

const readPurifier = record({
  ...accessory,
  purifierVersion: asText,
  purifierGear: asText,
  defaultPurifierGear: number,
  cartridgeLifeList: readFilters,
});

/** The record of a linked accessory. Without an id none is linked. */
function linked(entry: unknown): Record<string, unknown> | undefined {
  const fields = entry as Record<string, unknown> | null | undefined;
  // An empty text or 0 as id also counts as no accessory.
  return fields?.id ? fields : undefined;
}

const readProgram = record({ head: text, tail: text });

/**
 * The schema side of the three fields that accessory fills above; fan and purifier share both.
 */
const fields = { connectedStatus: z.string(), id: z.string(), name: z.string() };

/**
 * Unlike readPurifier, this keeps unknown filters as null, and a filter value given as text
 * becomes null as well: ['85', 40] gives [null, 40].
 */
const readInfo = record({
  purifierVersion: text,
  purifierGear: text,
  defaultPurifierGear: number,
  exception: textOrNull,
  cartridgeLifeList: list(numberOrNull),
  snCode: textOrNull,
});

/** For the native accessory pages. An air purifier or a duct fan is reached through the machine that it serves. */
export const accessoryEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    url: 'searchAccessory',
    description: 'Searches for accessories and answers those found so far, without the connected ones',
    request: host,
    target,
    method: 'searchAccessory',
    ...accessoryList,
  }),
  callEndpoint({
    url: 'stopSearchAccessory',
    description: 'Ends the search for accessories',
    request: host,
    target,
    method: 'stopSearchAccessory',
  }),
  callEndpoint({
    url: 'getConnectedList',
    description: 'The accessories that are connected to the machine',
    request: host,
    target,
    method: 'getConnectedList',
    ...accessoryList,
  }),
  callEndpoint({
    url: 'connectAccessory',
    description: 'Connects an accessory that the search has found',
    request: host.extend({ macAddress: z.string() }),
    target,
    method: 'connectAccessory',
    args: ({ macAddress }) => [macAddress],
  }),
  workEndpoint({
    url: 'getAccessories',
    description: 'What the connected accessories are doing',
    request: host,
    response: z.object({
      fan: z
        .object({
          ...fields,
          fanVersion: z.string(),
          fanGear: z.number().nullable(),
          fanGearControl: z.number(),
          fanBuzzerEnable: z.boolean(),
          fanWrokMode: z.number(),
        })
        .nullable(),
      purifier: z
        .object({
          ...fields,
          purifierVersion: z.string(),
          purifierGear: z.string(),
          defaultPurifierGear: z.number(),
          cartridgeLifeList: z.array(z.number()),
        })
        .nullable(),
    }),
    async run(payload) {
      const ext = target(payload);
      // The answer of this call is dropped. The records are read from deviceInfo once it has
      // finished, so the await has to stay before them.
      await assertExtMethod(ext, 'getAccessories')();
      const fan = linked(ext.deviceInfo.FAN_INFO_KEY);
      const purifier = linked(ext.deviceInfo.PURIFIER_INFO_KEY);
      // The fan's version may stand under either of two names. The spread makes a copy, so the
      // record in deviceInfo is not changed, and fanVersion has to follow the spread to win over
      // an empty one.
      return {
        fan: fan ? readFan({ ...fan, fanVersion: fan.fanVersion || fan.version }) : null,
        purifier: purifier ? readPurifier(purifier) : null,
      };
    },
  }),
  callEndpoint({
    url: 'getPurifierInfo',
    description:
      'The purifier itself: gear "A0" is off, "A1" to "A4" are fixed, "C0" is automatic; filters in percent of their life',
    request: host,
    response: z.object({
      purifierVersion: z.string(),
      purifierGear: z.string(),
      defaultPurifierGear: z.number(),
      exception: z.string().nullable(),
      cartridgeLifeList: z.array(z.number().nullable()),
      snCode: z.string().nullable(),
    }),
    target,
    method: 'getPurifierInfo',
    shape(info) {
      // Has to come before readInfo, which would turn a missing answer into a record of empty
      // texts and zeros that looks like a real one.
      if (!info) throw new Error('the purifier does not answer');
      return readInfo(info);
    },
  }),
  callEndpoint({
    url: 'setPurifierGear',
    // By the time a delayed call arrives, the purifier may be needed for somebody else's job.
    begins: ({ level }) => level === 0,
    description: '0 is off, 1 to 4 are fixed gears, 5 is automatic',
    request: host.extend({ level: z.int().min(0).max(5) }),
    target,
    method: 'setPurifierGear',
    // The number goes on as it is, [5] for automatic, although getPurifierInfo reports gears as
    // texts such as 'C0'.
    args: ({ level }) => [level],
  }),
  callEndpoint({
    url: 'deletePurifier',
    begins: true,
    description: 'Unpairs the purifier',
    request: host,
    target,
    method: 'deletePurifier',
  }),
  workEndpoint({
    url: 'getAccessoriesGcode',
    description:
      "Commands around a job that switch the accessories of the machine, for the native side's own generator",
    request: host,
    response: z.object({ head: z.string(), tail: z.string() }),
    // For a model without such commands the program is undefined, and readProgram makes two empty
    // texts of it.
    run: async (payload) => readProgram(await accessoriesGcodeOf(target(payload))),
  }),
  callEndpoint({
    url: 'checkAccessoryFirmwareHasUpdate',
    description: 'The firmware that the purifier may install',
    request: host,
    response: z.object({
      shouldUpdate: z.boolean(),
      latestVersion: z.string(),
      changeLog: z.array(z.object({ id: z.string(), zh: z.string(), en: z.string(), version: z.string() })),
      totalSize: z.number(),
    }),
    target,
    method: 'checkAccessoryFirmwareHasUpdate',
    shape: record({
      shouldUpdate: flag,
      latestVersion: asText,
      changeLog: list(record({ id: asText, zh: asText, en: asText, version: asText })),
      totalSize: number,
    }),
  }),
  callEndpoint({
    url: 'startAccessoryFirmwareUpdate',
    begins: true,
    description: 'Starts the firmware update of the purifier; its version tells afterwards whether it worked',
    request: host,
    target(payload) {
      // This is the function at the top, not the method around it, so nothing calls itself here.
      const ext = target(payload);
      // Without this service the extension would do nothing, but not fail.
      assertExtMethod(ext, 'accessories.firmwareUpgrade.start');
      return ext;
    },
    method: 'startAccessoryFirmwareUpdate',
  }),
  callEndpoint({
    url: 'getAccessoryFirmwareUpdateStatus',
    description: 'How far the firmware update of the purifier is',
    request: host,
    response: z.object({ step: z.string(), progress: z.number(), error: z.string() }),
    target,
    method: 'getAccessoryFirmwareUpdateStatus',
    shape: record({ step: (step) => text(step) || 'changeLog', progress: number, error: text }),
  }),
];
