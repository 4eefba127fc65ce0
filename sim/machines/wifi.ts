import { STEP_TIME } from './bluetooth/firmware';
import { networks, openNetwork } from './bluetooth/networks';
import type { Machine } from './machine';
import { MachineRefusal } from './request';

export const listNetworks = () => networks.map(({ name, signal }) => ({ ssid: name, level: Number(signal) }));

export const listInterfaces = ({ address, switches }: Machine) => [
  { iface: 'wlan0', ip: switches.lan ? address : '' },
];

/** Moves the machine to another network. With a wrong password it comes back, and some networks never answer. */
export function changeWifi(machine: Machine, { username, passwd }: Record<string, unknown>): void {
  if (typeof username !== 'string' || typeof passwd !== 'string') throw new MachineRefusal(400, 'no network');
  const network = openNetwork(username, passwd);
  machine.setSwitches({ lan: false });
  if (network?.ending === 'silence') return;
  setTimeout(() => {
    if (network) machine.wifi = network.name;
    machine.setSwitches({ lan: true });
  }, STEP_TIME);
}
