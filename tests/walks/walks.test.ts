/*
 * Runs the walks of the laser steps against simulated machines. The machines are started once and
 * serve all walks, while each run builds its own phone and scene. testWalks calls run once per
 * walk, and again for each shorter one it tries after a fault.
 */
import { IDBFactory } from 'fake-indexeddb';
import { beforeAll, beforeEach, vi } from 'vitest';
import { ProcessingTaskStore } from '@/ext-framework/contract/task-store';
import { BaseProcessManager } from '@/ext-framework/processing/process-manager/process-manager';
import { initBridgeRpc } from '@/main/device-src-bridge/core/bridge-rpc';
import { startFastClock } from '@/sim/machines/fast-clock';
import { twinSerial } from '@/sim/machines/models';
import type { SimulatedMachine } from '@/sim/machines/simulated-machine';
import { startTestMachines } from '@/sim/machines/test-machines';
import { walkedMachines } from './machines';
import { startWalkPhone } from './phone';
import { Scene } from './scene';
import { laserSteps } from './steps';
import { testWalks } from './test-walks';
import { walk } from './walk';

const machines = await startTestMachines(
  undefined,
  walkedMachines.map(({ sn }) => sn),
);
beforeAll(() => startFastClock(20));
// The bridge watches the clock to notice when the phone sleeps, so it has to see the fast one.
beforeAll(initBridgeRpc);
beforeEach(() => {
  vi.stubGlobal('localStorage', { getItem: () => 'true', setItem: () => undefined });
  vi.stubGlobal('KWS', {});
  // The report of a failed walk still appears, because testWalks writes it to process.stderr.
  for (const name of ['debug', 'log', 'warn', 'error'] as const) vi.spyOn(console, name).mockReturnValue();
  return () => vi.unstubAllGlobals();
});

testWalks({
  machines: walkedMachines.map(({ name }) => name),
  usual: 'LR360',
  table: laserSteps,
  async run(name, steps) {
    const line = walkedMachines.find((one) => one.name === name)!;
    // The store is set on the class and would outlive the run; a new IDBFactory gives each run an
    // empty database.
    BaseProcessManager.setTaskStore(new ProcessingTaskStore(new IDBFactory()));
    const phone = await startWalkPhone();
    // map calls machineOf without its object and with the index as second argument, so it must
    // depend on neither.
    const [machine, twin] = [line.sn, twinSerial(line.sn)].map(machines.machineOf) as [
      SimulatedMachine,
      SimulatedMachine,
    ];
    const story = await walk(new Scene(line, machine, { phone, twin }), laserSteps, steps);
    await phone.close();
    return story;
  },
});
