import { answer, type NativeService, type PhoneContext } from '../service';

const NETWORK = 'Workshop';

export const xwifi = ({ network }: PhoneContext): NativeService => ({
  isWifiOpen: () => network.wifi !== '',
  isWifiTurnOn: () => network.wifi !== '',
  getWifiName: () => network.wifi,
  getWifiList: answer([NETWORK]),
  getWifiSignalLevel: answer(4),
  connectWifi: answer(true),
  openWifiPage: answer(true),
  checkInternetConnectReachable: answer(true),
});
