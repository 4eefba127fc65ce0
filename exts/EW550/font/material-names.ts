/*
 * Works on the names inside material configurations: it turns special spaces into plain ones,
 * lists names in a fixed order, and works out whether a write alters that list. The diff replays
 * the write on copies of the known lists, then compares both listings by position. Materials are
 * matched by the numeric value of their index, and the configurations passed in stay unmodified.
 */
import { isRecord } from '@/common/records';
import {
  type ConfigWrite,
  deletionMode,
  type Ew550Mode,
  ew550Modes,
  isMode,
  type Material,
  type ModeConfigs,
  materialsOf,
} from '../modes';
import { normalizeSpaces } from './characters';

const isText = (value: unknown): value is string => typeof value === 'string';

/** Replaces special spaces in the names by plain ones. Returns the same object if nothing changes. */
export function normalizeMaterialNameSpaces(write: ConfigWrite): ConfigWrite {
  const result = { ...write };
  for (const mode of ew550Modes) {
    const materials = materialsOf(write, mode);
    const plain = materials?.map(withPlainSpaces);
    // Comparing by reference is enough, since withPlainSpaces hands back the very same material
    // when neither name changes.
    if (plain?.some((material, at) => material !== materials![at])) {
      result[mode] = { ...write[mode], material: plain };
    }
  }
  return ew550Modes.some((mode) => result[mode] !== write[mode]) ? result : write;
}

function withPlainSpaces(material: Material): Material {
  const names = (['name', 'bname'] as const).flatMap((field) => {
    const name = material[field];
    const plain = isText(name) ? normalizeSpaces(name) : name;
    return plain === name ? [] : [[field, plain]];
  });
  return names.length ? { ...material, ...Object.fromEntries(names) } : material;
}

/**
 * A missing or non-numeric index sorts as slot 0; a NaN would upset the comparison.
 */
const slotOf = ({ index }: Material) => Number(index) || 0;

/** All names that the machine shows, mode by mode and slot by slot. */
export function listMaterialNames(configs: ModeConfigs): string[] {
  return ew550Modes
    .flatMap((mode) => [...(materialsOf(configs, mode) ?? [])].sort((a, b) => slotOf(a) - slotOf(b)))
    .flatMap(({ name, bname }) => [name, bname])
    .filter((name): name is string => isText(name) && name !== '');
}

export interface NameChange {
  namesBefore: string[];
  namesAfter: string[];
  changed: boolean;
}

/** What a write does to the names of the configuration that the machine is known to have. */
export function diffMaterialNames(known: ModeConfigs, write: ConfigWrite): NameChange {
  // Seeds every mode, so the lookups below find a list, and copies the arrays because put writes
  // into them.
  const lists = new Map(ew550Modes.map((mode) => [mode, [...(materialsOf(known, mode) ?? [])]]));
  for (const [key, value] of Object.entries(write)) {
    if (isMode(key)) for (const material of materialsOf(write, key) ?? []) put(lists.get(key)!, material);
    const mode = deletionMode(key);
    // Entries take effect in the key order of the write, so a deletion that follows a material of
    // the same slot removes it again.
    if (mode) {
      lists.set(
        mode,
        lists.get(mode)!.filter(({ index }) => Number(index) !== Number(value)),
      );
    }
  }
  const after = Object.fromEntries([...lists].map(([mode, material]) => [mode, { material }]));
  const namesBefore = listMaterialNames(known);
  const namesAfter = listMaterialNames(after);
  // Without the length check, ['A'] would pass as equal to ['A', 'B'], since every only walks the
  // first list.
  const isSame =
    namesBefore.length === namesAfter.length && namesBefore.every((name, at) => name === namesAfter[at]);
  return { namesBefore, namesAfter, changed: !isSame };
}

/**
 * Merges by slot: with { index: 2, name: 'A', bname: 'B' } known, writing { index: 2, name: 'C' }
 * gives name 'C' and keeps bname 'B'. A material without an index compares as NaN, which equals
 * nothing, so it is appended.
 */
function put(materials: Material[], material: Material): void {
  const at = materials.findIndex(({ index }) => Number(index) === Number(material.index));
  if (at < 0) materials.push(material);
  else materials[at] = { ...materials[at], ...material };
}

export interface WrittenName {
  type: Ew550Mode;
  index: number;
  name?: string;
  bname?: string;
}

export function listWrittenMaterialNames(write: ConfigWrite): WrittenName[] {
  const modes = Object.keys(write).filter(isMode);
  return modes.flatMap((type) =>
    (materialsOf(write, type) ?? []).flatMap(({ index, name, bname }) => {
      const slot = Number(index);
      // An empty name still counts as text here, unlike in listMaterialNames, so a name that is
      // written as '' stays in the result.
      if (!Number.isFinite(slot) || (!isText(name) && !isText(bname))) return [];
      return [{ type, index: slot, ...(isText(name) && { name }), ...(isText(bname) && { bname }) }];
    }),
  );
}

/** The configurations of the modes. Some firmware keeps them in a record of their own, some among everything else. */
export function extractConfigMirror(info: unknown): ModeConfigs {
  if (!isRecord(info)) return {};
  if (isRecord(info.config)) return info.config;
  return ew550Modes.some((mode) => isRecord(info[mode])) ? info : {};
}
