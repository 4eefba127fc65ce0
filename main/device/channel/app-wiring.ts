/*
 * Builds the app's shared objects for device authorisation once, when the module is loaded, and
 * joins them to the app's HTTP client, login, storage and environment. Connectors made here share
 * one `auth`, which draws on the same token store and cloud tokens that are exported. User, host
 * and storage are looked up through functions at the time of use, so a later login or change of
 * environment takes effect without rebuilding anything.
 */
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import { QoApi } from '@/main/services/facade';
import { getDomain, getLocalUToken } from '@/main/shell/environment/environment';
import { defaultHttpClient } from '@/main/shell/http/request';
import { ModuleService } from '@/main/shell/modules/module-service';
import { CloudTokens } from '../auth/cloud-tokens';
import { ConnectSignClient } from '../auth/connect-sign-client';
import type { DeviceCloud } from '../auth/device-cloud';
import { DeviceTokenStore } from '../auth/device-token-store';
import { TokenAuth } from '../auth/token-auth';
import { usesNewProtocol } from './firmware-models';
import { createLanConnector, type LanConnectorOptions } from './lan-connector';
import { OldDeviceHttp } from './old-info-fetcher';
import type { ProtocolConnector } from './protocol-connector';

const DETECTION_TIMEOUT = 10_000;

/**
 * Gives the empty text for a missing cookie, so that callers can fall back with `||`. From 'a=1;
 * utoken=x%20y' the name 'utoken' yields 'x y': the slice skips the name and its equals sign.
 */
function readCookie(name: string): string {
  const entry = document.cookie.split('; ').find((cookie) => cookie.startsWith(`${name}=`));
  return entry ? decodeURIComponent(entry.slice(name.length + 1)) : '';
}

const cloud: DeviceCloud = {
  http: defaultHttpClient,
  getToken: () => readCookie('utoken') || getLocalUToken(),
  getHost: () => getDomain().domain.orvel,
};
const secureStorage = () => QoApi.secureStorage;

export const deviceTokenStore = new DeviceTokenStore(secureStorage);
export const cloudTokens = new CloudTokens(cloud);
/**
 * Callers use these two without the object, so they must not depend on being called as methods of
 * `cloudTokens`.
 */
export const { query: queryCloudDeviceToken, upload: uploadCloudDeviceToken } = cloudTokens;

const connectSign = new ConnectSignClient(cloud, secureStorage);

const auth = new TokenAuth({
  async getUserId() {
    const login = ModuleService.loginService();
    // The user info at hand is preferred, and a request is made only if there is none. If that
    // yields no user either, the id is undefined.
    const user = login.getUserInfo() ?? (await login.requestUserInfo());
    return user?.uuid;
  },
  signIn: (userId) => connectSign.wsSignIn(userId),
  tokenStore: deviceTokenStore,
  cloudTokenApi: cloudTokens,
});

/** Asks machines of the old protocol without a connection. */
export const oldDeviceHttp = new OldDeviceHttp(defaultHttpClient);

export function createProtocolConnector(address: string, options: LanConnectorOptions): ProtocolConnector {
  return createLanConnector(address, options, { http: defaultHttpClient, auth });
}

/** Only machines of the old protocol answer on its port, so silence means the new one. */
export async function detectNewProtocol(address: string): Promise<boolean> {
  const info: DeviceInfo | undefined = await oldDeviceHttp.getInfo(address, DETECTION_TIMEOUT);
  return usesNewProtocol(info);
}
