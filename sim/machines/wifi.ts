import { STEP_TIME } from './bluetooth/firmware';
import { networks, openNetwork } from './bluetooth/networks';
import type { Machine } from './machine';
import { MachineRefusal } from './request';

export const listNetworks = () => networks.map(({ name, signal }) => ({ ssid: name, level: Number(signal) }));

export const listInterfaces = ({ address, switches }: Machine) => [
  { iface: 'wlan0', ip: switches.lan ? address : '' },
];

/** How long a machine stays in its network after it has taken the credentials of another one, in ms. */
const LEAVING_TIME = 100;

/** Moves the machine to another network. With a wrong password it comes back, and some networks never answer. */
export function changeWifi(machine: Machine, { username, passwd }: Record<string, unknown>): void {
  if (typeof username !== 'string' || typeof passwd !== 'string') throw new MachineRefusal(400, 'no network');
  const network = openNetwork(username, passwd);
  setTimeout(() => machine.setSwitches({ lan: false }), LEAVING_TIME);
  if (network?.ending === 'silence') return;
  setTimeout(() => {
    if (network) machine.wifi = network.name;
    machine.setSwitches({ lan: true });
  }, STEP_TIME);
}
