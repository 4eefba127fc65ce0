import { type Cloud, startCloud as startSimulatedCloud } from '@/sim/cloud';
import { cleanUp } from './clean-up';

/** Starts a cloud for this test alone, at the phone's address. */
export async function startCloud(address: string): Promise<Cloud> {
  const cloud = await startSimulatedCloud({ address });
  cleanUp(() => cloud.stop());
  return cloud;
}
