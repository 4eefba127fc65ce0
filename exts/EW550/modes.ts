import { isRecord } from '@/common/records';

/** What the press can do, in the order in which modes are always taken. */
export const ew550Modes = ['hotpress', 'hotbake', 'hotsublimation', 'vacuum', 'vacuumsublimation'] as const;
export type Ew550Mode = (typeof ew550Modes)[number];

export const isMode = (name: string): name is Ew550Mode => (ew550Modes as readonly string[]).includes(name);

/** A favourite material. Its values are in the machine's own units. */
export interface Material {
  /** Its slot in the list of the mode. */
  index?: number;
  id?: string;
  bid?: string;
  name?: string;
  bname?: string;
  source?: number;
  [value: string]: unknown;
}

export interface ModeConfig {
  /** The slot of the chosen material. */
  select?: number;
  autoStart?: boolean;
  framePreHeatTime?: number;
  material?: Material[];
}

export type ModeConfigs = Partial<Record<Ew550Mode, ModeConfig>>;

/** A change: only what it names, and in a list of materials only those that change. */
export type ConfigWrite = ModeConfigs & {
  /** The slot of the material to delete. */
  [deletion in `${Ew550Mode}Delete`]?: number;
} & {
  /** The font that the names need; without it the machine doesn't check. */
  fontSeq?: number;
};

/** The mode that a member of a write deletes a material of. */
export function deletionMode(key: string): Ew550Mode | undefined {
  const mode = key.endsWith('Delete') ? key.slice(0, -'Delete'.length) : '';
  return isMode(mode) ? mode : undefined;
}

/** The materials of one mode; nothing when its record has no list. */
export function materialsOf(configs: object, mode: Ew550Mode): Material[] | undefined {
  const config: unknown = (configs as ModeConfigs)[mode];
  if (!isRecord(config) || !Array.isArray(config.material)) return undefined;
  return config.material.filter(isRecord);
}
