import { startCloud } from './cloud';
import { startMachines } from './machines';
import { startPhone } from './phone';

export interface StandInOptions {
  /** The loopback address of a second phone beside the first, with cloud, machines and data of its own. */
  phoneAddress?: string;
}

/** Starts everything that stands in for the outside world on a desktop; it runs until the process ends. */
export async function startStandIns({ phoneAddress: address }: StandInOptions): Promise<void> {
  const dataFolder = (name: string) => (address ? `.data/${name}-${address}` : undefined);
  const phone = await startPhone({ address, dataFolder: dataFolder('phone') });
  const cloud = await startCloud({ address });
  // The page that is served next calls this cloud.
  if (address) process.env.VITE_CLOUD_URL = cloud.url;
  const machines = await startMachines({ address, dataFolder: dataFolder('machines'), phone, cloud });
  console.log(`The simulated machines: ${machines.url}`);
  console.log(`The simulated cloud: ${cloud.url}`);
  console.log(`The simulated phone's screen: http://${phone.address}:${phone.filePort}`);
}
