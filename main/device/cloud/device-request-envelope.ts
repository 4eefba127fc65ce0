/*
 * Turns a request record into the envelope that the cloud passes on, filling gaps with defaults.
 */
import { isRecord, type PlainRecord } from '@/common/records';
import type { RequestRecord } from '../wire/connector-context';

/** A request to a machine, as the cloud passes it on. */
export interface DeviceRequestEnvelope {
  transactionId: number;
  method: string;
  deviceID: string;
  path: string;
  params: PlainRecord;
  data: PlainRecord;
}

const ROOT = '/v1';

export function buildDeviceRequest(
  deviceID: string,
  { reqId, url = '', method, params, data }: RequestRecord,
): DeviceRequestEnvelope {
  // `/device/info` becomes `/v1/device/info`, while `/v1/x` stays. The slash in the check keeps
  // `/v1x` from counting as prefixed. An id of 0 becomes 1.
  return {
    transactionId: reqId || 1,
    method: (method || 'GET').toUpperCase(),
    deviceID,
    path: url.startsWith(`${ROOT}/`) ? url : ROOT + url,
    params: isRecord(params) ? params : {},
    data: isRecord(data) ? data : {},
  };
}
