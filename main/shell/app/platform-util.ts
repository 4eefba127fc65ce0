/*
 * Answers questions about the platform, Wi-Fi and network permission by asking the phone, or with
 * a fixed answer where the platform makes the question needless.
 */
import { gLinkGlobal } from '@/main/bridge/platform';
import { QoApi } from '@/main/services/facade';

/**
 * These are functions so that the platform is read at each call, not once when the module loads.
 */
const isAndroid = () => gLinkGlobal.gLinkIsAndroid;
/**
 * There is no direct test for iOS: it is what remains if the page runs neither in a browser nor on
 * Android.
 */
const isIphone = () => !gLinkGlobal.isBrowser() && !isAndroid();

/** Only iOS asks the user for network permissions. Other systems always grant them. */
const onIphone = async (ask: () => Promise<unknown>) => (isIphone() ? ask() : true);

export const PlatformUtil = {
  isIphone: async () => isIphone(),
  isAndroid: async () => isAndroid(),
  isWifiOpen: async () => QoApi.wifi.isWifiOpen(),
  // On iOS the answer is true without asking the phone.
  isWifiTurnOn: async () => isIphone() || QoApi.wifi.isWifiTurnOn(),
  checkInternetConnectReachable: () => onIphone(() => QoApi.wifi.checkInternetConnectReachable()),
  openWifiPage: async () => QoApi.wifi.openWifiPage(),
  openBrowser: (url: string) => QoApi.app?.openBrowser(url),
  requestNetPermission: () => onIphone(() => QoApi.permission.grantInternetPermission()),
  hastNetPermission: () => onIphone(() => QoApi.permission.isGrantedInternetPermission()),
};
