/*
 * Holds one finished picture address for each accessory state, drawn once on loading; only
 * purifier_disconnected uses the wide field.
 */
import { drawAccessory } from './draw-accessory';

export const accessoryImages = {
  devicePurifier: drawAccessory('purifier'),
  dongle_disconnect: drawAccessory('dongleLost'),
  large_purifier_error: drawAccessory('purifierFault'),
  large_purifier_gap_open: drawAccessory('purifierDoor'),
  purifier_disconnected: drawAccessory('purifierLost', true),
  purifier_disconnected_phone: drawAccessory('purifierLost'),
};
