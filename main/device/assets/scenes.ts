import type { Scene } from './drawings';

/** States that no model has for its own. */
export const statusScenes = {
  defaultIcon: { shapes: ['machine'], isThemeless: true },
  deviceEmptyIcon: { shapes: ['phone', 'glass'], isThemeless: true },
  netErrorImageIcon: { shapes: ['cloud'], badge: 'failed', isThemeless: true },
  deviceNotFoundIcon: { shapes: ['machine', 'glass'], isMoving: true, isThemeless: true },
  noDeviceFoundIcon: { shapes: ['machine', 'glass'], isThemeless: true },
  noBluetoothPermissionAndroidIcon: { shapes: ['phone', 'bluetooth'], isMoving: true },
  noBluetoothPermissionIcon: { shapes: ['phone', 'bluetooth'] },
  noBleOpenIcon: { shapes: ['bluetooth'], badge: 'failed' },
  noLocationPermissionIcon: { shapes: ['phone', 'pin'] },
  noGpsPermissionIcon: { shapes: ['pin'], badge: 'failed' },
  WaitingIcon: { shapes: ['clock'], isMoving: true },
  bindWifiFailedIcon: { shapes: ['wifi'], badge: 'failed' },
} satisfies Record<string, Scene>;

/** Pictures in which a model shows itself. */
export const modelScenes = {
  cover: { shapes: ['machine'], isThemeless: true },
  setUpForSabloMIcon: { shapes: ['machine', 'phone'], isMoving: true },
  deviceParingIcon: { shapes: ['machine', 'bluetooth', 'phone'], isMoving: true },
  deviceParingFailedIcon: { shapes: ['machine', 'bluetooth', 'phone'], badge: 'failed' },
  bindAccountIcon: { shapes: ['machine', 'account'], isMoving: true },
  bindAccountFailedIcon: { shapes: ['machine', 'account'], badge: 'failed' },
  bindWifiIcon: { shapes: ['machine', 'wifi'], isMoving: true },
  bindDoneIcon: { shapes: ['machine'], badge: 'done' },
} satisfies Record<string, Scene>;

/** Guides to tasks that only some models know. */
export const guideScenes = {
  ready: { shapes: ['machine', 'phone'], badge: 'done' },
  smartPaperPlaceGuide: { shapes: ['machine', 'sheet'], isMoving: true },
  smartPaperConfirmGuide: { shapes: ['machine', 'sheet'], badge: 'done' },
  focusTipsImage: { shapes: ['machine', 'target'], isMoving: true },
  calibrationStepResult: { shapes: ['sheet', 'target'], badge: 'done', isThemeless: true },
  processHint: { shapes: ['machine', 'sheet'], isMoving: true },
} satisfies Record<string, Scene>;

export interface ModelFamily {
  models: readonly string[];
  machine: 'laser' | 'printer';
  tint: string;
  guides: readonly (keyof typeof guideScenes)[];
}

const BASIC_LASER_GUIDES = ['ready', 'focusTipsImage', 'calibrationStepResult'] as const;
const LASER_GUIDES = [...BASIC_LASER_GUIDES, 'smartPaperPlaceGuide', 'smartPaperConfirmGuide'] as const;

export const modelFamilies: readonly ModelFamily[] = [
  { models: ['LR320', 'SabloMax', 'LR330'], machine: 'laser', tint: '#3b77f4', guides: LASER_GUIDES },
  { models: ['LR360', 'Tarvo'], machine: 'laser', tint: '#12a594', guides: LASER_GUIDES },
  { models: ['LR380', 'Quintel'], machine: 'laser', tint: '#7c5cff', guides: LASER_GUIDES },
  {
    models: ['TarvoMaxUV', 'LR390', 'LR390-CLASS-4'],
    machine: 'laser',
    tint: '#c2559d',
    guides: LASER_GUIDES,
  },
  {
    models: ['Sablo', 'LR350', 'QB7', 'LR310'],
    machine: 'laser',
    tint: '#f0883e',
    guides: BASIC_LASER_GUIDES,
  },
  {
    models: ['PV210', 'PV230', 'EW550', 'PV220', 'CM420'],
    machine: 'printer',
    tint: '#2b8fc4',
    guides: ['processHint'],
  },
];
