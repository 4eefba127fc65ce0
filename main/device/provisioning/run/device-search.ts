import { withoutNulls } from '@/common/records';
import { bluetoothNameOf } from '../models';
import type { BleDevice } from './run-state';

const FAINTEST = 100;

/** Many devices around have no name. */
const bare = (name?: string | null) => (name ?? '').replace(/\s/g, '').toLowerCase();

/** The weaker the signal, the larger. Some phones don't report the signal. */
const faintness = ({ rssi }: BleDevice) => Math.abs(rssi ?? Number.POSITIVE_INFINITY);

export function isNear(device: BleDevice): boolean {
  return faintness(device) <= FAINTEST;
}

export function isOfModel(device: BleDevice, model: string): boolean {
  const [name, part] = [bare(device.name), bare(bluetoothNameOf(model))];
  return name !== '' && part !== '' && name.includes(part);
}

/** Among equally strong devices, the last one found. A strength of 0 means that it is unknown. */
export function strongestDevice(devices: readonly BleDevice[]): BleDevice | undefined {
  const rank = (device: BleDevice) => faintness(device) || Number.POSITIVE_INFINITY;
  return devices.reduce<BleDevice | undefined>(
    (best, device) => (best && rank(best) < rank(device) ? best : device),
    undefined,
  );
}

/** A phone reports a device again with each of its signals, so known devices are updated. */
export function withDevice(devices: readonly BleDevice[], device: BleDevice): BleDevice[] {
  const isSame = ({ uuid }: BleDevice) => uuid === device.uuid;
  if (!devices.some(isSame)) return [...devices, device];
  return devices.map((known) => (isSame(known) ? { ...known, ...withoutNulls(device) } : known));
}
