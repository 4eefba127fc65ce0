import { join } from 'node:path';
import type { Cloud } from '../cloud';
import type { Phone } from '../phone';
import { awaitOwner } from './bluetooth/new-machines';
import { keepCertificate } from './certificate';
import { joinCloud } from './cloud-link';
import { type ControlServer, MACHINES_PORT, startControlServer } from './control-server';
import { type JobTimes, shortenedTimes } from './job';
import { newModels, simulatedModels, twinOf } from './models';
import { joinPhone } from './phone-link';
import { SimulatedMachine } from './simulated-machine';

/** The USB link is a network of its own, so that no search in the LAN finds the machine there. */
function usbAddressOf(address: string): string {
  return address.replace(/^127\.(\d+)/, (_, part) => `127.${255 - part}`);
}

export interface MachinesOptions {
  /** The phone's address. The machines are its next neighbours. */
  address?: string;
  /** Where the control page listens, on the phone's address. */
  port?: number;
  dataFolder?: string;
  times?: JobTimes;
  /** The phone that finds the machines in its network. */
  phone?: Pick<Phone, 'neighbours' | 'push'>;
  /** The cloud in which the first account owns the machines. */
  cloud?: Cloud;
  /** Serial numbers of machines beside which a second one of the model stands. */
  twins?: readonly string[];
}

export interface Machines {
  /** The control page. */
  url: string;
  list: SimulatedMachine[];
  /** Finds a machine by its serial number. */
  machineOf(sn: string): SimulatedMachine;
  stop(): Promise<void>;
}

/** The machines in the room, each at an address of its own. */
export async function startMachines({
  address = '127.0.0.1',
  port = MACHINES_PORT,
  dataFolder = '.data/machines',
  times = shortenedTimes,
  phone,
  cloud,
  twins = [],
}: MachinesOptions = {}): Promise<Machines> {
  const network = address.slice(0, address.lastIndexOf('.'));
  // New machines wait beside the others until somebody sets them up.
  const models = [...simulatedModels, ...(phone && cloud ? newModels : []), ...twins.map(twinOf)];
  const addresses = models.map((_, index) => `${network}.${index + 2}`);
  const certificate = keepCertificate(join(dataFolder, 'certificate.json'), addresses);
  const list = models.map(
    (model, index) =>
      new SimulatedMachine(model, {
        address: addresses[index]!,
        usbAddress: usbAddressOf(addresses[index]!),
        dataFolder: join(dataFolder, model.sn),
        certificate,
        times,
      }),
  );
  let control: ControlServer | undefined;
  let leavePhone: (() => void) | undefined;
  const stop = async () => {
    leavePhone?.();
    for (const machine of list) machine.stop();
    await control?.stop();
  };
  const owned = list.filter(({ model }) => !model.outOfTheBox);
  const fresh = list.filter(({ model }) => model.outOfTheBox);
  if (cloud) for (const machine of fresh) awaitOwner(machine, address, cloud.state.devices);
  try {
    for (const machine of list) await machine.start();
    control = await startControlServer(list, { address, port });
  } catch (error) {
    await stop();
    throw error;
  }
  if (cloud) for (const machine of owned) joinCloud(machine, cloud.state.devices, cloud.state.users[0]!);
  for (const { model, firmware, accessories } of list) {
    cloud?.state.packages.add(model.sn, () => [...firmware.offers, ...accessories.offers]);
  }
  if (phone) leavePhone = joinPhone(list, phone);
  function machineOf(sn: string): SimulatedMachine {
    const machine = list.find(({ model }) => model.sn === sn);
    if (!machine) throw new Error(`There is no simulated machine ${sn}`);
    return machine;
  }
  return { url: control.url, list, machineOf, stop };
}
