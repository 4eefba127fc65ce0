/*
 * Holds the HTTP calls to the cloud that the account's client needs: the broker's login, the list
 * of machines, and requests passed on to machines. The last kind also carries a kept token, which
 * is shared module state set through `keepLastToken`.
 */
import { getRequest, Methods, REQUEST_SEVER } from '@/main/shell/http/service-clients';
import type { BindDevicesReply } from '../list/bound-devices';
import type { CloudCall } from './account-mqtt-client';
import type { BrokerConfig } from './broker-link';

const ROOT = '/kelto-api/v1/device/user';
const CONFIG_TIMEOUT = 10_000;
const BIND_DEVICES_TIMEOUT = 30_000;

export async function fetchBrokerConfig(): Promise<BrokerConfig> {
  const { code, message, data } = await getRequest(REQUEST_SEVER.DEVICE)({
    url: `${ROOT}/mqtt-config`,
    method: Methods.GET,
    timeout: CONFIG_TIMEOUT,
  });
  // Throwing here makes the connection attempt fail, so `BrokerConnection` schedules another one.
  if (code !== 0) throw new Error(message);
  return data;
}

/** The machines of the signed-in user. */
export function requestBindDevices(): Promise<BindDevicesReply> {
  return getRequest(REQUEST_SEVER.DEVICE)({
    url: `${ROOT}/bind-devices`,
    method: Methods.GET,
    timeout: BIND_DEVICES_TIMEOUT,
  });
}

/** The login of a user who has signed out, needed while his machines still get their last orders. */
let lastToken = '';

export function keepLastToken(token = ''): void {
  lastToken = token;
}

/**
 * `lastToken` is read at each call, not when the function is built, so a token kept later still
 * goes out with the next request.
 */
const callTo =
  (name: string): CloudCall =>
  (envelope, timeout) =>
    getRequest(REQUEST_SEVER.DEVICE)({
      url: `${ROOT}/${name}`,
      method: Methods.POST,
      data: envelope,
      timeout,
      lastToken,
    });

export const requestDevice = callTo('device-request');
export const requestAllDeviceInfo = callTo('all-device-info');
