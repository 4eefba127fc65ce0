/*
 * Answers the app's questions about Wi-Fi, partly from the simulated phone's state and partly with
 * fixed values.
 */
import { answer, type NativeService, type PhoneContext } from '../service';

const NETWORK = 'Workshop';

export const xwifi = ({ network, access }: PhoneContext): NativeService => ({
  isWifiOpen: () => network.wifi !== '',
  isWifiTurnOn: () => network.wifi !== '',
  // The name needs both location access and a precise location.
  getWifiName: () => (access.mayUseLocation && access.isLocationPrecise ? network.wifi : ''),
  getWifiList: answer([NETWORK]),
  getWifiSignalLevel: answer(4),
  connectWifi: answer(true),
  openWifiPage: answer(true),
  checkInternetConnectReachable: answer(true),
});
