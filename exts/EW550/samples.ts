import type { Ew550Mode, Material, ModeConfig } from './modes';

const named = { index: 0, id: '', name: '', source: 0 };
const twiceNamed = { index: 0, id: '', bid: '', name: '', bname: '', source: 0 };

/** One material of each mode, with the fields that its materials have. */
export const MATERIAL_SAMPLES: Record<Ew550Mode, Material[]> = {
  hotpress: [{ ...twiceNamed, Temp: 160, Press: 80, Time: 10 }],
  hotbake: [{ ...named, Temp: 160, Time: 10, fan: 10 }],
  hotsublimation: [{ ...twiceNamed, Temp: 160, Time: 10 }],
  vacuum: [{ ...named, Temp: 160, Suction: 90, Time: 60 }],
  vacuumsublimation: [{ ...twiceNamed, Temp: 160, Suction: 60, Time: 10 }],
};

const sampleOf = (mode: Ew550Mode, own: ModeConfig = { autoStart: true }): ModeConfig => ({
  select: 0,
  ...own,
  material: MATERIAL_SAMPLES[mode],
});

export const DEFAULT_PROCESS_CONFIGS: Record<Ew550Mode, ModeConfig> = {
  hotpress: sampleOf('hotpress'),
  hotbake: sampleOf('hotbake'),
  hotsublimation: sampleOf('hotsublimation'),
  // The vacuum mode has no `autoStart`, as it always waits for its user.
  vacuum: sampleOf('vacuum', {}),
  vacuumsublimation: sampleOf('vacuumsublimation', { autoStart: true, framePreHeatTime: 900 }),
};
