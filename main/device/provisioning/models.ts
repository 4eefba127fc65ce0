import { coverOf } from '../assets/device-assets';
import { machineModels } from '../models';

/** A model that the app can set up over Bluetooth. */
export interface ConfigWifiModel {
  id: number;
  /** The host's identifier of the model. */
  type: string;
  name: string;
  cover: string;
}

const rows = machineModels.flatMap(({ setUp }) => setUp ?? []).sort((a, b) => a.place - b.place);

const findRow = (type?: string) => rows.find((row) => row.type === type);

/** In the order of the picker, with pictures of the current theme. */
export function getConfigWifiModels(): ConfigWifiModel[] {
  return rows.map(({ place, type, name }) => ({
    id: place,
    type,
    name,
    cover: coverOf(type),
  }));
}

export const modelName = (type?: string) => findRow(type)?.name ?? '';

/** What the user has to do at the machine while the phone looks for it. */
export const modelTip = (type?: string) => findRow(type)?.tip ?? 't7k_app.bluetooth_icon_appears';

export const bluetoothNameOf = (type: string) => findRow(type)?.bluetoothName ?? '';
