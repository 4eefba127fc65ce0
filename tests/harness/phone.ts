import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Phone, type PhoneOptions, startPhone as startSimulatedPhone } from '@/sim/phone';
import { cleanUp } from './clean-up';
import { freeAddress } from './free-address';

/**
 * A phone with a data folder of its own. Closed by the test, it can be started again with its `options`.
 */
export async function startPhone(options: PhoneOptions = {}): Promise<Phone & { options: PhoneOptions }> {
  const address = options.address ?? (await freeAddress());
  const dataFolder = options.dataFolder ?? (await mkdtemp(join(tmpdir(), 'phone-')));
  // All notices are kept, as tests count them.
  const keptNotices = Number.POSITIVE_INFINITY;
  const phone = await startSimulatedPhone({ ...options, address, dataFolder, keptNotices });
  cleanUp(async () => {
    await phone.close();
    await rm(dataFolder, { recursive: true, force: true });
  });
  return { ...phone, options: { ...options, address, dataFolder } };
}
