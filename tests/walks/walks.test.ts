import { IDBFactory } from 'fake-indexeddb';
import { beforeAll, beforeEach, vi } from 'vitest';
import { ProcessingTaskStore } from '@/ext-framework/contract/task-store';
import { BaseProcessManager } from '@/ext-framework/processing/process-manager/process-manager';
import { initBridgeRpc } from '@/main/device-src-bridge/core/bridge-rpc';
import { startFastClock } from '@/sim/machines/fast-clock';
import { startTestMachines } from '@/sim/machines/test-machines';
import { walkedMachines } from './machines';
import { startWalkPhone } from './phone';
import { Scene } from './scene';
import { laserSteps } from './steps';
import { testWalks } from './test-walks';
import { walk } from './walk';

const machines = await startTestMachines();
initBridgeRpc();
beforeAll(() => startFastClock(20));
beforeEach(() => {
  vi.stubGlobal('localStorage', { getItem: () => 'true', setItem: () => undefined });
  vi.stubGlobal('KWS', {});
  for (const name of ['debug', 'log', 'warn', 'error'] as const) vi.spyOn(console, name).mockReturnValue();
  return () => vi.unstubAllGlobals();
});

testWalks({
  machines: walkedMachines.map(({ name }) => name),
  usual: 'LR360',
  table: laserSteps,
  async run(name, steps) {
    const line = walkedMachines.find((one) => one.name === name)!;
    BaseProcessManager.setTaskStore(new ProcessingTaskStore(new IDBFactory()));
    const phone = await startWalkPhone();
    const story = await walk(new Scene(line, machines.machineOf(line.sn), phone), laserSteps, steps);
    await phone.close();
    return story;
  },
});
