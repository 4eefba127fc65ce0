import { answer, type NativeService, type PhoneContext } from '../service';

const GRANTED = 0;
const REFUSED = 1;

/** What Android tells of Bluetooth, which iOS tells by the service for new machines. */
export const xbluetooth = ({ access }: PhoneContext): NativeService => ({
  isOpenBluetooth: () => access.bluetooth,
  isGrantedBluetoothPermission: () => (access.mayUseBluetooth ? GRANTED : REFUSED),
  grantBluetoothPermission: () => access.mayUseBluetooth,
  openBluetoothSettingsPage: answer(true),
});
