import { answer, type NativeService, type PhoneContext } from '../service';

const GRANTED = 0;
const REFUSED = 1;

/** Bluetooth settings on Android. On iOS, the service for new machines answers these questions. */
export const xbluetooth = ({ access }: PhoneContext): NativeService => ({
  isOpenBluetooth: () => access.bluetooth,
  isGrantedBluetoothPermission: () => (access.mayUseBluetooth ? GRANTED : REFUSED),
  grantBluetoothPermission: () => access.mayUseBluetooth,
  openBluetoothSettingsPage: answer(true),
});
