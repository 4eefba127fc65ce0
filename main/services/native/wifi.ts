/*
 * Describes two clients as tables of calls, one for the phone's wifi and one for permissions and
 * their settings pages. The time limits, in milliseconds, grow with the expected wait: five
 * seconds for simple questions, ten for the list of networks, thirty for connecting, and ten
 * minutes or more for permissions.
 */
import { call, nativeClient } from '../native-client';

type Question = () => boolean;

/**
 * Shared by the permission calls, except openAppPermissionPage, which may take 3,600,000 ms, or
 * one hour.
 */
const TEN_MINUTES = 600_000;

/** These two calls expect a text instead of a list. */
const emptyText = () => '';

/**
 * Names are tied to the native methods, so renaming an entry here would change the call itself.
 */
export const WifiClient = nativeClient(
  'xwifi',
  {
    isWifiOpen: call<Question>(5000),
    getWifiName: call<() => string>(5000),
    openWifiPage: call(5000),
    checkInternetConnectReachable: call<Question>(5000),
    isWifiTurnOn: call<Question>(5000),
    connectWifi: call<(a: unknown, b: unknown) => unknown>(30_000),
    getWifiList: call(10_000, { params: emptyText }),
    getWifiSignalLevel: call<() => number>(5000, { params: emptyText, offAndroid: 4 }),
  },
  { events: 'ignore' },
);

/** Each question waits as long as its dialog may stay open, as the user has to decide. */
export const PermissionClient = nativeClient(
  'xpermission',
  {
    isLocationOpen: call<Question>(TEN_MINUTES),
    openLocationPage: call(TEN_MINUTES),
    isGrantedLocationPermission: call<Question>(TEN_MINUTES),
    isAccuracyLocationOpen: call<Question>(TEN_MINUTES),
    grantLocationPermission: call<Question>(TEN_MINUTES),
    isGrantedInternetPermission: call<Question>(TEN_MINUTES),
    grantInternetPermission: call<Question>(TEN_MINUTES),
    isGrantedCameraPermission: call<Question>(TEN_MINUTES),
    grantCameraPermission: call<Question>(TEN_MINUTES),
    isGrantedPhotoPermission: call<Question>(TEN_MINUTES),
    grantPhotoPermission: call<Question>(TEN_MINUTES),
    openAppPermissionPage: call(3_600_000),
  },
  { events: 'ignore' },
);
