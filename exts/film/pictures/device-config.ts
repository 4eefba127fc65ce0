import { pv210CommonRes } from './film-pictures';

/** A model's card in a catalogue of machines. */
export const filmDeviceConfig = (model: string) => ({
  id: model,
  name: model,
  code: model,
  status: 'enabled',
  cover: pv210CommonRes.cover,
  devicePic: pv210CommonRes.cover,
  /** The printer's own Wi-Fi. The last characters vary. */
  deviceWifi: `Orvel_${model}_XXXXXX`,
  powerImg: pv210CommonRes.powderLowImg,
});
