/*
 * Builds, reads and changes the material slots of a simulated press. A write is applied to a copy
 * of all modes, and `derive` then rebuilds slot 0 and the selection before the result replaces the
 * configuration of the machine.
 */
import {
  type ConfigWrite,
  deletionMode,
  type Ew550Mode,
  ew550Modes,
  isMode,
  type Material,
  type ModeConfig,
} from '@/exts/EW550/modes';
import { DEFAULT_PROCESS_CONFIGS, MATERIAL_SAMPLES } from '@/exts/EW550/samples';
import type { Machine } from '../machine';
import { MachineRefusal } from '../request';

const SLOTS = 10;
const favourites = ['Cotton', 'Mug', 'PETG 0.5mm'];

function newConfig(mode: Ew550Mode): ModeConfig {
  const [sample] = MATERIAL_SAMPLES[mode];
  const material = favourites.map((name, at) => ({
    ...sample,
    index: at + 1,
    id: `${mode}-${at + 1}`,
    name,
  }));
  return derive({ ...DEFAULT_PROCESS_CONFIGS[mode], select: 1, material });
}

/** Slot 0 holds the current settings: a copy of the chosen material, or what was typed by hand. */
function derive(config: ModeConfig): ModeConfig {
  // Values typed by hand stay only while 0 is selected and slot 0 is filled.
  if (config.select === 0 && config.material!.some(({ index }) => index === 0)) return config;
  const stored = config.material!.filter(({ index }) => index !== 0);
  // A selection whose material is gone falls to the first one left: without slot 1, `select` 1
  // becomes 2.
  const chosen = stored.find(({ index }) => index === config.select) ?? stored[0];
  return {
    ...config,
    select: chosen?.index ?? 0,
    material: chosen ? [{ ...chosen, index: 0 }, ...stored] : [],
  };
}

function put(materials: Material[], change: Material): void {
  const known = materials.find(({ index }) => index === change.index);
  if (known) {
    Object.assign(known, change);
    return;
  }
  const isTaken = (slot: number) => materials.some(({ index }) => index === slot);
  // An unknown index is not kept: 11 becomes 4 when slots 1 to 3 are taken.
  const free = Array.from({ length: SLOTS }, (_, at) => at + 1).find((slot) => !isTaken(slot));
  if (!free) throw new MachineRefusal(507, 'no slot is free');
  materials.push({ ...change, index: free });
}

/** The favourites of a simulated press. They are part of its configuration. */
export function createMaterials(machine: Machine) {
  const configs = () => machine.configs as Record<Ew550Mode, ModeConfig>;
  return {
    initial: () => Object.fromEntries(ew550Modes.map((mode) => [mode, newConfig(mode)])),
    read: () => Object.fromEntries(ew550Modes.map((mode) => [mode, configs()[mode]])),
    write(write: ConfigWrite): void {
      // Changing a copy means that a refusal for lack of a slot leaves the configuration as it
      // was.
      const changed = structuredClone(configs());
      for (const [key, value] of Object.entries(write)) {
        if (isMode(key)) {
          const { material = [], ...rest } = value as ModeConfig;
          Object.assign(changed[key], rest);
          for (const change of material) put(changed[key].material!, change);
        }
        // For a deletion key, the value is the index of the slot to empty.
        const mode = deletionMode(key);
        if (mode) changed[mode].material = changed[mode].material!.filter(({ index }) => index !== value);
      }
      for (const mode of ew550Modes) machine.configs[mode] = derive(changed[mode]);
    },
  };
}
