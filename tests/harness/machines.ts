/*
 * Starts simulated machines with a temporary data folder of their own, and ends both with the test
 * or test file that asked for them.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Cloud } from '@/sim/cloud';
import { type Machines, startMachines as startSimulatedMachines } from '@/sim/machines';
import type { Phone } from '@/sim/phone';
import { cleanUp } from './clean-up';

/** Starts machines for this test alone, in the phone's network and in the cloud. */
export async function startMachines(
  phone: Phone,
  cloud: Cloud,
  options: { twins?: readonly string[] } = {},
): Promise<Machines> {
  const dataFolder = await mkdtemp(join(tmpdir(), 'machines-'));
  const machines = await startSimulatedMachines({
    ...options,
    address: phone.address,
    dataFolder,
    phone,
    cloud,
  });
  cleanUp(async () => {
    // The folder goes only after the machines have stopped, so none still writes to it.
    await machines.stop();
    await rm(dataFolder, { recursive: true, force: true });
  });
  return machines;
}
