import { computed } from 'vue';
import type { MachineModel } from '@/ext-framework/contract/machine-model';
import { DarkModeManager } from '@/main/shell/theme/dark-mode-manager';
import { machineModels, namesOf } from '../models';
import { drawPicture, type Look } from './draw-picture';
import type { Scene } from './drawings';
import { guideScenes, modelScenes, searchScenes, statusScenes } from './scenes';

type Pictures<T> = { readonly [K in keyof T]: string };

function drawAll<T extends Record<string, Scene>>(scenes: T, look: Look): Pictures<T> {
  return Object.fromEntries(
    Object.entries(scenes).map(([key, scene]) => [key, drawPicture(scene, look)]),
  ) as Pictures<T>;
}

/** Pictures of states that are the same for all models. */
export const commonDeviceIcons = computed(() => {
  const isDark = DarkModeManager.isDarkMode.value;
  console.log('==>isDarkMode', isDark);
  return drawAll(statusScenes, { isDark });
});

/** Pictures of the device list's own states. */
export const deviceListImage = computed(() => {
  const { netErrorImageIcon: netErrorImage, noDeviceFoundIcon: emptyImage } = commonDeviceIcons.value;
  const searches = drawAll(searchScenes, { isDark: DarkModeManager.isDarkMode.value });
  return { netErrorImage, emptyImage, ...searches };
});

/** The pictures of one model, together with the common ones. Not every model has all guides. */
export type DeviceAssetSet = Omit<Pictures<typeof statusScenes>, 'WaitingIcon'> & {
  readonly waitingIcon: string;
} & Pictures<typeof modelScenes> &
  Partial<Pictures<typeof guideScenes>>;

function drawModel({ machine, tint, guides }: NonNullable<MachineModel['picture']>): DeviceAssetSet {
  const { WaitingIcon: waitingIcon, ...icons } = commonDeviceIcons.value;
  const look = { machine, tint, isDark: DarkModeManager.isDarkMode.value };
  const ownGuides = Object.fromEntries(guides.map((guide) => [guide, drawPicture(guideScenes[guide], look)]));
  return { ...icons, waitingIcon, ...drawAll(modelScenes, look), ...ownGuides };
}

/** The pictures by model code, in the colours of the current theme. */
export const deviceAssetsByModel = computed<Readonly<Partial<Record<string, DeviceAssetSet>>>>(() =>
  Object.fromEntries(
    machineModels.flatMap((model) => {
      const assets = model.picture && drawModel(model.picture);
      return assets ? namesOf(model).map((name) => [name, assets]) : [];
    }),
  ),
);

/** The picture of a machine in lists, the empty text for a model without one. */
export function coverOf(deviceCode = ''): string {
  return deviceAssetsByModel.value[deviceCode]?.cover ?? '';
}
