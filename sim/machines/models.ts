import { existsSync } from 'node:fs';
import machineModels from '@/exts/index';
import type { SimulatedModel } from './simulated-model';

async function simulatedOf(extId: string): Promise<SimulatedModel[]> {
  if (!existsSync(new URL(`../../exts/${extId}/simulated.ts`, import.meta.url))) return [];
  const module: { simulated: SimulatedModel[] } = await import(`../../exts/${extId}/simulated.ts`);
  return module.simulated;
}

const all = (await Promise.all(machineModels.map(({ extId }) => simulatedOf(extId)))).flat();

/** In the order of their addresses: the first machine is the phone's next neighbour. */
export const simulatedModels = all.filter(({ outOfTheBox }) => !outOfTheBox);

/** New machines that wait for their owner. The nearest is found first, and the next one once that has an owner. */
export const newModels = all.filter(({ outOfTheBox }) => outOfTheBox);

/** The serial number of the second machine of a model. */
export const twinSerial = (sn: string): string => sn.replace('SIM0', 'SIM1');

/** Another machine of the same model and owner. */
export function twinOf(sn: string): SimulatedModel {
  const model = all.find((candidate) => candidate.sn === sn)!;
  return { ...model, sn: twinSerial(sn), cloudId: `${model.cloudId}1`, name: `${model.name} 2` };
}
