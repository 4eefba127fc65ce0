import { answer, type NativeService } from '../service';

const NETWORK = 'Workshop';

export const xwifi = (): NativeService => ({
  isWifiOpen: answer(true),
  isWifiTurnOn: answer(true),
  getWifiName: answer(NETWORK),
  getWifiList: answer([NETWORK]),
  getWifiSignalLevel: answer(4),
  connectWifi: answer(true),
  openWifiPage: answer(true),
  checkInternetConnectReachable: answer(true),
});
