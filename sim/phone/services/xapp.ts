/*
 * Answers the page's questions about the app and the phone around it. Fixed facts and requests
 * without an effect here use answer, while the content id and the VPN state are read from the
 * shared phone context at each call. One flag in the closure remembers whether the first call has
 * been made.
 */
import { APP_FOLDER } from '../files';
import { answer, type NativeService, type PhoneContext } from '../service';

export const xapp = ({ filePort, network, host }: PhoneContext): NativeService => {
  let isFirstCall = true;
  return {
    // Not a fixed answer, because a request to /host can change the id while the phone runs.
    appContentId: () => host.contentId,
    getAppVersion: answer('3.0.0'),
    getAppBuildVersion: answer('1'),
    getOsPlatform: answer('android'),
    getOsVersion: answer('34'),
    getAppFilePath: answer(APP_FOLDER),
    getFetchFileHost: answer(''),
    getLocalServicePort: answer(filePort),
    startLocalService: answer(true),
    isVpnOpen: () => network.vpn,
    openVpnPage: answer(true),
    openDebugPage: answer(true),
    openBrowser: ([url]: [string]) => {
      console.log(`[phone] the app opens ${url}`);
      return true;
    },
    /** Answers true only to the first call since the phone was started. */
    executeOncePerAppLifecycle: () => {
      // The old value is saved before the flag is cleared, so the calls give true, false, false.
      const isFirst = isFirstCall;
      isFirstCall = false;
      return isFirst;
    },
    pagePathChange: answer(true),
    setStatusBar: answer(true),
    updateAppVersion: answer(true),
    updateAppInAppStore: answer(true),
    url2InterceptorUrl: ([url]: [string]) => url,
    reload: answer(true),
    reloadData: answer(true),
    exit: answer(true),
  };
};
