import { pv210CommonRes } from './film-pictures';

/** A model's card in a catalogue of machines. */
export const filmDeviceConfig = (model: string) => ({
  id: model,
  name: model,
  code: model,
  status: 'enabled',
  cover: pv210CommonRes.cover,
  devicePic: pv210CommonRes.cover,
  /** The machine's own Wi-Fi; the last signs vary. */
  deviceWifi: `Orvel_${model}_XXXXXX`,
  powerImg: pv210CommonRes.powderLowImg,
});
