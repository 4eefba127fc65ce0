import type { CloudDevices } from '../../cloud/devices';
import type { CloudUser } from '../../cloud/state';
import { bluetoothNear } from '../../phone/services/xconfig-wifi';
import { joinCloud } from '../cloud-link';
import type { SimulatedMachine } from '../simulated-machine';
import { BluetoothMachine } from './bluetooth-machine';

/** Lets a new machine wait for its owner: on no network, in nobody's account, but found over Bluetooth. */
export function awaitOwner(
  machine: SimulatedMachine,
  phoneAddress: string,
  devices: CloudDevices,
): BluetoothMachine {
  const { sn, cloudId, outOfTheBox } = machine.model;
  const { dialect } = outOfTheBox!;
  let owner: CloudUser | undefined;
  let isPairing = true;
  machine.setSwitches({ lan: false, cloud: false });

  const bluetooth = new BluetoothMachine({
    ...outOfTheBox!,
    sn,
    cloudId,
    address: machine.address,
    joinWifi: () => machine.setSwitches({ lan: machine.switches.power }),
    bind(code) {
      const user = machine.switches.power ? devices.redeemBindCode(code) : undefined;
      if (!user) return undefined;
      // It may have been bound before, and unbound from the app.
      machine.setSwitches({ cloud: false });
      if (!owner) joinCloud(machine, devices, user);
      owner = user;
      machine.setSwitches({ cloud: true });
      const token = machine.admission.setUp(user.uuid);
      // Current firmware can still be found until the phone ends the pairing.
      isPairing = dialect === 'current';
      // Older firmware gives no token, so the first connection needs the button.
      if (dialect === 'older') machine.admission.forgetUsers();
      return token;
    },
    endPairing() {
      isPairing = false;
    },
    isPairing: () => machine.switches.power && (isPairing || !(owner && devices.find(owner, cloudId))),
  });
  machine.on('switched', () => {
    if (!machine.switches.power) bluetooth.disconnect();
  });
  bluetoothNear(phoneAddress).push(bluetooth);
  return bluetooth;
}
