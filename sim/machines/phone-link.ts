import type { Phone } from '../phone';
import { NEW_PROTOCOL_PORT } from './new-protocol';
import type { SimulatedMachine } from './simulated-machine';

/** A page may be opened at any time, so the phone repeats what is connected to its USB port. */
const REPEAT_MS = 2000;

/** Shows the phone the machines in its network and the one on its USB port, until the result is called. */
export function joinPhone(
  machines: readonly SimulatedMachine[],
  { neighbours, push }: Pick<Phone, 'neighbours' | 'push'>,
): () => void {
  function showNeighbours(): void {
    const visible = machines.filter((machine) => machine.isOn('lan'));
    neighbours.splice(
      0,
      neighbours.length,
      ...visible.map(({ address, name, model, firmware }) => ({
        ip: address,
        name,
        version: firmware.version,
        sn: model.sn,
      })),
    );
  }
  function showUsb(): void {
    const machine = machines.find((candidate) => candidate.isOn('usb'));
    const ip = machine?.usbAddress ?? '';
    push('ad', 'aoaConnected', { connected: ip !== '', ip, port: NEW_PROTOCOL_PORT });
  }
  showNeighbours();
  for (const machine of machines) {
    machine.on('switched', (name) => {
      if (name === 'power' || name === 'lan') showNeighbours();
      if (name === 'power' || name === 'usb') void machine.ready.then(showUsb);
    });
  }
  const timer = setInterval(() => {
    if (machines.some((machine) => machine.isOn('usb'))) showUsb();
  }, REPEAT_MS);
  return () => clearInterval(timer);
}
