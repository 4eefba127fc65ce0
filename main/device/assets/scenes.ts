import type { GuideName } from '@/ext-framework/contract/machine-model';
import type { Scene } from './drawings';

/** Scenes that are the same for all models. */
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

/** The search for machines: in a popup, and on a page, which has more room. */
export const searchScenes = {
  wifiSearchingAnimation: { shapes: ['wifi', 'glass'], isMoving: true },
  wifiSearchingAnimationNormal: { shapes: ['machine', 'wifi', 'glass'], isMoving: true },
} satisfies Record<string, Scene>;

/** Scenes that every model has with its own drawing. */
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
} satisfies Record<GuideName, Scene>;
