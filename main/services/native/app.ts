/*
 * Describes the calls to the native service `xapp` as one table of names, argument types and time
 * limits in milliseconds, from which `nativeClient` builds the client class. Arguments travel as a
 * list in their order, under the entry's own name unless it sets `method`.
 */
import { call, nativeClient } from '../native-client';

const calls = {
  appContentId: call<() => string>(5000),
  getOsPlatform: call<() => string>(5000),
  getOsVersion: call<() => string>(5000),
  updateAppVersion: call<(version: string) => unknown>(5000),
  getAppVersion: call<() => string>(2000),
  getAppBuildVersion: call<() => string>(2000),
  openDebugPage: call(2000),
  openBrowser: call<(url: string) => unknown>(1000),
  exit: call(5000),
  getFetchFileHost: call<() => string>(5000),
  reloadData: call(5000),
  getAppFilePath: call<() => string>(5000),
  startLocalService: call(5000),
  getLocalServicePort: call<() => number | string>(5000),
  reload: call(5000),
  isVpnOpen: call<() => boolean>(5000),
  openVpnPage: call(5000),
  executeOncePerAppLifecycle: call(5000),
  pagePathChange: call<(path: string) => unknown>(5000),
  updateAppInAppStore: call<(value: unknown) => unknown>(5000),
  updateAppInGooglePlay: call<(value?: unknown) => unknown>(5000, {
    method: 'updateAppVersion',
    // An omitted value gives an empty list, not a list that holds undefined: without arguments []
    // is sent, with '2' it is ['2'].
    params: (value) => (value === undefined ? [] : [value]),
  }),
  setStatusBar: call<(color: unknown, flag: unknown) => unknown>(5000),
  url2InterceptorUrl: call<(url: string) => string>(5000),
};

/** The app itself: its version, its restart and the phone's browser. */
export const AppClient = nativeClient('xapp', calls, { events: 'ignore' });
