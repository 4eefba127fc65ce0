import { deviceAssetsByModel } from '../assets/device-assets';

/** A model that the app can set up over Bluetooth. */
export interface ConfigWifiModel {
  id: number;
  /** The host's identifier of the model. */
  type: string;
  name: string;
  cover: string;
}

interface ModelRow {
  type: string;
  name: string;
  /** Part of the name under which the machine is found. */
  bluetoothName: string;
  tip: string;
  /** Whose picture it shows, when it has none. */
  coverOf?: string;
}

const ICON_APPEARS = 't7k_app.bluetooth_icon_appears';
const TURN_ON_BLUETOOTH = 't7k_please_turn_bluetooth';

const rows: readonly ModelRow[] = [
  { type: 'SabloMax', name: 'Sablo Max', bluetoothName: 'SabloMax', tip: ICON_APPEARS },
  { type: 'Quintel', name: 'Quintel', bluetoothName: 'Quintel', tip: ICON_APPEARS },
  { type: 'TarvoMaxUV', name: 'Tarvo Max UV', bluetoothName: 'TarvoMaxUV', tip: ICON_APPEARS },
  { type: 'Tarvo', name: 'Tarvo', bluetoothName: 'Tarvo', tip: ICON_APPEARS },
  { type: 'PV210', name: 'Velmora', bluetoothName: 'Velmora', tip: TURN_ON_BLUETOOTH },
  { type: 'EW550', name: 'EW550', bluetoothName: 'Pimo', tip: ICON_APPEARS, coverOf: 'PV210' },
  { type: 'PV230', name: 'PV230', bluetoothName: 'VelmoraP', tip: TURN_ON_BLUETOOTH },
  { type: 'PV220', name: 'PV220', bluetoothName: 'Yxo', tip: TURN_ON_BLUETOOTH },
  { type: 'CM420', name: 'Gavro', bluetoothName: 'Gavro', tip: TURN_ON_BLUETOOTH },
  { type: 'Sablo', name: 'Sablo', bluetoothName: 'Orvel_Sablo_', tip: ICON_APPEARS },
  { type: 'LR350', name: 'Sablo Mini', bluetoothName: 'Orvel_SabloMini', tip: ICON_APPEARS },
];

const findRow = (type?: string) => rows.find((row) => row.type === type);

/** In the order of the picker, with pictures of the current theme. */
export function getConfigWifiModels(): ConfigWifiModel[] {
  return rows.map(({ type, name, coverOf = type }, index) => ({
    id: index + 1,
    type,
    name,
    cover: deviceAssetsByModel.value[coverOf]?.cover ?? '',
  }));
}

export const modelName = (type?: string) => findRow(type)?.name ?? '';

/** What the user does with the machine while the phone looks for it. */
export const modelTip = (type?: string) => findRow(type)?.tip ?? ICON_APPEARS;

export const bluetoothNameOf = (type: string) => findRow(type)?.bluetoothName ?? '';
