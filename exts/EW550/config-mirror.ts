import { isRecord } from '@/common/records';
import { listWrittenMaterialNames } from './font/material-names';
import {
  type ConfigWrite,
  deletionMode,
  type Ew550Mode,
  ew550Modes,
  isMode,
  type Material,
  type ModeConfig,
  type ModeConfigs,
  materialsOf,
} from './modes';

/** Some presses send their slots as texts. */
const isIn =
  (slot: unknown) =>
  ({ index }: Material) =>
    Number(index) === Number(slot);

/** The modes that a write has changed, as the machine has them after it has accepted the write. */
export function mirrorWrite(known: ModeConfigs, write: ConfigWrite): ModeConfigs {
  const modes = Object.keys(write).filter(isMode);
  const told = modes.filter((mode) => isRecord(known[mode]) && isRecord(write[mode]));
  return Object.fromEntries(told.map((mode) => [mode, mirrorMode(mode, known, write)]));
}

function mirrorMode(mode: Ew550Mode, known: ModeConfigs, write: ConfigWrite): ModeConfig {
  const { material: _, ...rest } = write[mode]!;
  const config = { ...known[mode], ...rest };
  const material = materialsOf(known, mode);
  if (!material) return config;
  const at = (slot: unknown) => material.findIndex(isIn(slot));
  // If a chosen slot is empty, the machine accepts the choice but keeps the former one.
  if (config.select !== undefined && at(config.select) < 0) config.select = known[mode]!.select;
  // For a slot that was given another material, only the machine knows what it holds now.
  const retaken: Material[] = [];
  for (const change of materialsOf(write, mode) ?? []) {
    const old = material[at(change.index)];
    if (!old) continue;
    if (isOther(old, change)) retaken.push(change);
    else material[at(change.index)] = { ...old, ...change };
  }
  // Slot 0 holds the machine's copy of the chosen material.
  const chosen =
    config.select && !retaken.some(isIn(config.select)) ? material[at(config.select)] : undefined;
  if (chosen && at(0) >= 0) material[at(0)] = { ...chosen, index: 0 };
  return { ...config, material };
}

const isOther = (a: Material, b: Material) =>
  a.id !== undefined && b.id !== undefined && String(a.id) !== String(b.id);

/**
 * Whether a write is about a material that its user saw, but that another one has replaced since, or chooses an empty slot.
 * Slot 0 doesn't count, as it changes with every choice.
 */
export function meansFormerMaterial(write: ConfigWrite, seen: ModeConfigs, known: ModeConfigs): boolean {
  return Object.entries(write).some(([key, value]) => {
    const mode = isMode(key) ? key : deletionMode(key);
    if (!mode) return false;
    const holder = (configs: ModeConfigs, slot: unknown) =>
      slot ? materialsOf(configs, mode)?.find(isIn(slot)) : undefined;
    const isReplaced = (slot: unknown, id?: string) => {
      const [was, is] = [holder(seen, slot), holder(known, slot)];
      return Boolean(was && is && isOther(was, is) && (id === undefined || isOther({ id }, is)));
    };
    if (!isMode(key)) return isReplaced(value);
    const changes = materialsOf(write, mode) ?? [];
    if (changes.some(({ index, id }) => isReplaced(index, id))) return true;
    const select = write[mode]?.select;
    const isWritten = changes.some(isIn(select));
    const isGone = select && materialsOf(known, mode) && !holder(known, select);
    // A new material may be written and chosen in one write. But one that was deleted since could come back in another slot,
    // unchosen.
    if (isGone) return !isWritten || Boolean(holder(seen, select));
    return !isWritten && isReplaced(select);
  });
}

/** For each mode to which the write adds a material: how many the machine has there now. */
export function countWhereAdded(known: ModeConfigs, write: ConfigWrite): [Ew550Mode, number][] {
  return ew550Modes.flatMap((mode): [Ew550Mode, number][] => {
    const materials = materialsOf(known, mode);
    const isNew = ({ index }: Material) => !materials!.some(isIn(index));
    return materials && materialsOf(write, mode)?.some(isNew) ? [[mode, materials.length]] : [];
  });
}

type Difference = { expected: string; actual: string };

export interface NameMismatch {
  mode: Ew550Mode;
  index: number;
  /** New names that the machine has not stored in any slot. */
  notLanded?: string[];
  name?: Difference;
  bname?: Difference;
}

/** The written names that the machine doesn't have. For a new material it chooses the slot by itself. */
export function findNameMismatches(write: ConfigWrite, read: ModeConfigs): NameMismatch[] {
  return listWrittenMaterialNames(write).flatMap(({ type: mode, index, ...written }): NameMismatch[] => {
    const materials = materialsOf(read, mode) ?? [];
    const found = materials.find((material) => Number(material.index) === index);
    if (!found) {
      const landed = materials.flatMap(({ name, bname }) => [name, bname]);
      const notLanded = Object.values(written).filter((name) => name && !landed.includes(name));
      return notLanded.length ? [{ mode, index, notLanded }] : [];
    }
    const differences = Object.entries(written).flatMap(([field, expected]) => {
      const actual = String(found[field] ?? '');
      return actual === expected ? [] : [[field, { expected, actual }]];
    });
    return differences.length ? [{ mode, index, ...Object.fromEntries(differences) }] : [];
  });
}
