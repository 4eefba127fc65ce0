/*
 * Compares calls through the bridge's dispatch function with direct calls of the same stub
 * methods. Each round makes two calls, one without arguments and one with a serial number. The
 * stubs answer at once with fixed objects, so the time goes into the way there and back.
 */
import type { Ext } from '@/ext-framework/contract/ext';
import { initBridgeRpc } from '@/main/device-src-bridge/core/bridge-rpc';
import { setExtGetter, setExtService } from '@/main/device-src-bridge/core/device-access';
import type { ExtService } from '@/main/device-src-bridge/core/page-services';
import type { Bench } from './measure';

const ROUNDS = 10_000;

const snCode = 'MXT0012345678';
const instanceId = `SabloMax:${snCode}`;

const deviceInfo = {
  extId: 'SabloMax',
  deviceCode: 'LR320',
  name: 'Sablo Max',
  deviceName: 'Sablo Max',
  version: '40.51.008.2014.01',
  snCode,
  sn: snCode,
  mac: '00:11:22:33:44:55',
  power: 20,
  machineType: 'LASER',
  deviceId: '10117',
  ip: '192.168.1.20',
  connectIdentity: '192.168.1.20',
  connected: true,
  localConnected: true,
  cloudConnected: true,
  currentStatus: 'START_PROCESS',
  workTime: 12.5,
  workTimes: 31,
  standByTime: 200.1,
};

const state = {
  stage: 'START_PROCESS',
  rawStatus: 'START_PROCESS',
  isConnected: true,
  isProcessing: true,
  isMinimized: false,
  uploadProgress: 100,
  elapsedTimeMs: 61_000,
  estimatedTimeSec: 22.149,
  taskId: 'SabloMax_1766455200000',
  snCode,
  instanceId,
  updatedAt: 1_766_455_261_000,
  lastError: null,
  isLocalTask: true,
};

const service = { deviceInfo: async () => deviceInfo };
const processManager = { resumeLocalTask: async (_snCode: string) => state };
const ext = { id: 'SabloMax', deviceInfo, processManager };

/**
 * The least that a call from and to JSON costs: parse the payload, await the method, and wrap its
 * result in an envelope of code, message and data.
 */
async function answerDirectly(payload: string, method: (payload: { snCode: string }) => Promise<unknown>) {
  return JSON.stringify({ code: 'SUCCESS', msg: '', data: await method(JSON.parse(payload)) });
}

export const bench: Bench = {
  title: `${2 * ROUNDS} calls through the native call surface against the methods themselves, from and to JSON`,
  limit: 2.4,
  prepare() {
    initBridgeRpc();
    // The bridge gets the stubs before the first dispatch. The casts hide that they lack most of
    // the real types, so a benchmark of another method has to extend them first.
    setExtGetter(() => ext as unknown as Ext);
    setExtService(service as unknown as ExtService);
    // Read after `initBridgeRpc`, and the `!` relies on the function being there by then.
    const dispatch = globalThis.__orvelBridgeDispatch!;
    const payload = JSON.stringify({ snCode });
    return {
      async baseline() {
        for (let round = 0; round < ROUNDS; round++) {
          await answerDirectly('{}', () => service.deviceInfo());
          await answerDirectly(payload, ({ snCode }) => processManager.resumeLocalTask(snCode));
        }
      },
      async subject() {
        for (let round = 0; round < ROUNDS; round++) {
          // Parsed anew for each call, as the baseline parses its payload each time, too.
          await dispatch('deviceInfo', JSON.parse('{}'));
          await dispatch('pm/resumeLocalTask', JSON.parse(payload));
        }
      },
    };
  },
};
