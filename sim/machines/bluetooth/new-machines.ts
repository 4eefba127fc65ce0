import type { CloudDevices } from '../../cloud/devices';
import type { CloudUser } from '../../cloud/state';
import { bluetoothNear } from '../../phone/services/xconfig-wifi';
import { joinCloud } from '../cloud-link';
import { type MachineModel, machineModels } from '../models';
import type { SimulatedMachine } from '../simulated-machine';
import { BluetoothMachine } from './bluetooth-machine';

interface NewMachineModel extends MachineModel {
  bluetoothName: string;
  rssi: number;
  dialect: 'current' | 'older';
}

const TARVO = machineModels.find(({ deviceCode }) => deviceCode === 'LR360')!;

/** Fresh out of the box. The nearer one is found first; once it has an owner, the other one's turn comes. */
export const newMachineModels: NewMachineModel[] = [
  {
    ...TARVO,
    name: 'Tarvo 0006',
    sn: 'LR360SIM0006',
    cloudId: '880006',
    bluetoothName: 'Tarvo-0006',
    rssi: -48,
    dialect: 'current',
  },
  {
    ...TARVO,
    name: 'Tarvo 0007',
    sn: 'LR360SIM0007',
    cloudId: '880007',
    bluetoothName: 'Tarvo-0007',
    rssi: -66,
    dialect: 'older',
  },
];

/** Lets a new machine wait for its owner: on no network, in nobody's account, but found over Bluetooth. */
export function awaitOwner(
  machine: SimulatedMachine,
  phoneAddress: string,
  devices: CloudDevices,
): BluetoothMachine {
  const { sn, cloudId } = machine.model;
  const model = newMachineModels.find((known) => known.sn === sn)!;
  let owner: CloudUser | undefined;
  machine.setSwitches({ lan: false, cloud: false });

  const bluetooth = new BluetoothMachine({
    ...model,
    address: machine.address,
    joinWifi: () => machine.setSwitches({ lan: true }),
    bind(code) {
      const user = devices.redeemBindCode(code);
      if (!user) return undefined;
      // It may have been bound before, and unbound from the app.
      machine.setSwitches({ cloud: false });
      if (!owner) joinCloud(machine, devices, user);
      owner = user;
      machine.setSwitches({ cloud: true });
      const token = machine.admission.setUp(user.uuid);
      // Older firmware gives no token, so the first connection needs the button.
      if (model.dialect === 'older') machine.admission.forgetUsers();
      return token;
    },
    hasOwner: () => owner !== undefined && devices.find(owner, cloudId) !== undefined,
  });
  bluetoothNear(phoneAddress).push(bluetooth);
  return bluetooth;
}
