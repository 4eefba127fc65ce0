import { beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import { fakeContexts } from '@/ext-framework/core/fake-ext';
import { FennowMaxExt } from '@/exts/FennowMax/device/fennow-max-ext';
import { Lr310Ext } from '@/exts/LR310/device/lr310-ext';
import { Lr390Ext } from '@/exts/LR390/lr390-ext';
import { Ext as UvPrinterExt } from '@/exts/PV220';
import { startFastClock } from './fast-clock';
import { linkApp } from './join-extension';
import { writeConfigs } from './operations';
import { startTestMachines } from './test-machines';

const machines = await startTestMachines();
beforeAll(() => startFastClock(10));
beforeEach(() => {
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} });
  return () => vi.unstubAllGlobals();
});

const ANSWER_MS = 2500;
const SETTLING = 7000;

interface Row {
  sn: string;
  Ext: unknown;
  late: string;
  change?: object;
  /** Another phone gives it one. */
  setting?: object;
  known: object;
}

test.each<Row>([
  {
    ...{ sn: 'HN690SIM0020', Ext: FennowMaxExt, late: 'GET /laser-head/parameter' },
    ...{ change: { lidOpen: true }, known: { gapCover: false } },
  },
  {
    ...{ sn: 'LR390SIM0090', Ext: Lr390Ext, late: 'GET /peripheral/param' },
    ...{ change: { exhaustFan: false }, known: { smokingFanStatus: false } },
  },
  {
    ...{ sn: 'LR310SIM0008', Ext: Lr310Ext, late: 'GET /device/configs' },
    ...{ setting: { gapCheck: false }, known: { gapCheck: false } },
  },
  {
    ...{ sn: 'PV220SIM0022', Ext: UvPrinterExt, late: 'GET /project/device/ink-tank' },
    ...{ change: { filter: false }, known: { filter: false } },
  },
])('$sn: what it tells while it is asked is newer than its answer', async (line) => {
  const { sn, late, change = {}, setting, known } = line;
  const machine = machines.machineOf(sn);
  const isAsked = new Promise<void>((resolve) => {
    machine.distort = (name, answer) => {
      if (name !== late) return answer;
      resolve();
      const asTold = structuredClone(answer);
      return sleep(ANSWER_MS).then(() => asTold);
    };
  });
  const utils = {
    storage: () => ({ get: (_: string, fallback: unknown) => fallback, set() {}, remove() {} }),
    gtmDeviceException() {},
    taskManager: { tempTask: {}, getTask: () => ({ id: '' }), getTaskById: () => undefined },
  };
  const Model = line.Ext as unknown as new (
    ...args: unknown[]
  ) => DeviceExtBase & {
    deviceCmdParsing(): void;
  };
  const ext = new Model(fakeContexts({ appContext: { utils } }), 'Mobile');
  const link = linkApp(ext, machine);
  const linking = link.findLink();
  await isAsked;
  await sleep(ANSWER_MS / 2);
  machine.setSwitches(change);
  if (setting) writeConfigs(machine, setting);
  await linking;
  onTestFinished(async () => {
    link.close();
    await vi.waitFor(() => expect(machine.connections).toBe(0));
  });
  await sleep(SETTLING);
  expect(ext.deviceInfo).toMatchObject(known);
});
