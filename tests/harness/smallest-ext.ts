/*
 * Describes one machine model in a single record and passes it to the general extension class,
 * with both network protocols sharing the same request list.
 */
import type { ExtDefinition } from '@/ext-framework/contract/definition';
import type { ApiEntry } from '@/ext-framework/contract/device-api';
import type { Platform } from '@/ext-framework/contract/platform';
import type { ExtContexts } from '@/ext-framework/core/base/ext-context-base';
import { DeviceExt } from '@/ext-framework/device-ext';

interface MachineInfo {
  deviceName: string;
  sn: string;
  laserPower: number[];
}

/**
 * The list is a function of the extension because one request depends on it: with `useNewProtocol`
 * set, the name goes out as a PUT, otherwise as a POST to the same address.
 */
const apis = ({ useNewProtocol }: DeviceExt): ApiEntry[] => [
  {
    name: 'deviceInfo',
    url: '/device/machineInfo',
    // Only the first power is kept: `[20, 2]` gives 20, and an empty list gives undefined.
    transformResult: ({ deviceName: name, sn: snCode, laserPower: [power] }: MachineInfo) => ({
      name,
      snCode,
      power,
    }),
  },
  { name: 'setDeviceName', url: '/device/machineInfo', method: useNewProtocol ? 'put' : 'post' },
];

const definition: ExtDefinition = {
  id: 'SabloMax',
  name: 'Sablo Max',
  processingArea: { base: { width: 220, height: 220 }, data: [] },
  protocols: { network: apis, networkNew: apis },
};

/** All that a model must bring: its record, and the requests that its machine knows. */
export class Ext extends DeviceExt {
  constructor(contexts: ExtContexts, platform: Platform) {
    super(definition, contexts, platform);
  }
}
