import { type Cloud, startCloud as startSimulatedCloud } from '@/sim/cloud';
import { cleanUp } from './clean-up';

/** A cloud of its own beside the phone at the same address. */
export async function startCloud(address: string): Promise<Cloud> {
  const cloud = await startSimulatedCloud({ address });
  cleanUp(() => cloud.stop());
  return cloud;
}
