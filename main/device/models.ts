import { canonicalExtId } from '@/common/instance-id';
import type { MachineModel } from '@/ext-framework/contract/machine-model';
import registry from '@/exts/index';

/** Every machine model, in the order of the registry. */
export const machineModels: readonly MachineModel[] = registry;

/** All names by which the cloud, a firmware, Bluetooth or a project may call the model. */
export function namesOf({ extId, alias = [], otherNames = [] }: MachineModel): string[] {
  return [...new Set([extId, ...alias, ...otherNames])];
}

const modelByName = new Map<string, MachineModel>();
for (const model of machineModels) {
  for (const name of namesOf(model)) if (!modelByName.has(name)) modelByName.set(name, model);
}

/** The model with the given name, whichever of its names that is. */
export function modelOf(name = ''): MachineModel | undefined {
  return modelByName.get(canonicalExtId(name)) ?? modelByName.get(name);
}

/** The code of a model in the cloud and on the native screens. */
export const hostCodeOf = (name: string): string => modelOf(name)?.hostCode ?? name;
