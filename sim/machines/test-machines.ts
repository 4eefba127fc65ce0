import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll } from 'vitest';
import { freeAddress } from '@/tests/harness/free-address';
import { type Machines, startMachines } from '.';
import type { JobTimes } from './job';

/** Jobs and frames last longer than any test, unless the test sets another time. */
const LASTING: JobTimes = { job: 60_000, frame: 60_000, done: 20 };

/** For the tests of one file: machines at addresses of their own. */
export async function startTestMachines(times = LASTING, twins?: readonly string[]): Promise<Machines> {
  const dataFolder = await mkdtemp(join(tmpdir(), 'machines-'));
  const machines = await startMachines({ address: await freeAddress(), dataFolder, times, twins });
  afterAll(async () => {
    await machines.stop();
    await rm(dataFolder, { recursive: true });
  });
  return machines;
}
