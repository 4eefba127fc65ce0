/*
 * Maps the picture names of the connection guides to scenes and draws one of them for a given
 * machine. A name picks its scene from the table, the device code picks the model, and both go to
 * the drawing function together with the colour mode. Several names share one scene object, so a
 * change to a scene shows in every guide step that uses it.
 */
import { machineModels, namesOf } from '@/main/device/models';
import { drawPicture } from '../../assets/draw-picture';
import type { Scene } from '../../assets/drawings';

/**
 * A scene for a step still under way sets isMoving, one for a result that was reached carries the
 * badge 'done'. No scene here has both.
 */
const phoneJoins: Scene = { shapes: ['phone', 'wifi'], isMoving: true };
const phoneHasJoined: Scene = { shapes: ['phone', 'wifi'], badge: 'done' };
const machineIsFound: Scene = { shapes: ['machine', 'bluetooth'], isMoving: true };
const machineIsPaired: Scene = { shapes: ['machine', 'bluetooth', 'phone'], badge: 'done' };
const machineIsPicked: Scene = { shapes: ['phone', 'machine'], isMoving: true };
const machineJoins: Scene = { shapes: ['machine', 'wifi'], isMoving: true };
const isConnected: Scene = { shapes: ['machine', 'phone'], badge: 'done' };
const cableAtMachine: Scene = { shapes: ['machine', 'cable'], isMoving: true };
const cableAtPhone: Scene = { shapes: ['phone', 'cable'], isMoving: true };
const isCabled: Scene = { shapes: ['machine', 'cable', 'phone'], badge: 'done' };

/**
 * With satisfies, each value is checked as a Scene while the literal keys survive. A plain Record
 * annotation would widen GuidePicture to string, and misspelt names would compile.
 */
const guideScenes = {
  connectHelper1: phoneJoins,
  connectHelper2: phoneHasJoined,
  connectHelper3: machineIsFound,
  connectHelper4: machineIsPaired,
  connectHelper5: machineIsPicked,
  connectHelper6: machineJoins,
  connectHelper7: isConnected,
  connectHelper8: cableAtMachine,
  connectHelper9: isCabled,
  connectHelper10: machineIsPaired,
  connectHelper11: machineIsPicked,
  connectHelper12: isConnected,
  connectHelper13: cableAtMachine,
  connectHelper14: isCabled,
  connectHelper15: cableAtPhone,
  connect_helper_dtf_wifi_step1: phoneJoins,
  connect_helper_dtf_wifi_step2: machineIsPicked,
  connect_helper_dtf_usb_step1: cableAtMachine,
  connect_helper_dtf_usb_step2: cableAtPhone,
  connect_helper_dtf_usb_step3: isCabled,
  connect_helper_lr360_usb_step1: cableAtMachine,
  connect_helper_lr360_usb_step3: isCabled,
  connect_helper_lr390_usb_step1: cableAtMachine,
  connect_helper_lr390_usb_step3: isCabled,
} satisfies Record<string, Scene>;

export type GuidePicture = keyof typeof guideScenes;

/** The address of a picture that shows the given model. */
export function drawGuidePicture(name: GuidePicture, deviceCode: string, isDark: boolean): string {
  // For an unknown code the model is undefined and spreading its picture adds nothing, so the
  // scene is still drawn, with isDark alone.
  const model = machineModels.find((candidate) => namesOf(candidate).includes(deviceCode));
  return drawPicture(guideScenes[name], { ...model?.picture, isDark });
}
