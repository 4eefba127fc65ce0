/*
 * Turns an endpoint name into a request on the `apis` of the machine and judges what comes back.
 * `invokeWireEndpoint` looks up the operation and hands its raw answer to the caller, who then
 * chooses how strict to be. `expectObject` throws on anything but a record, `objectOrNull` turns
 * the same case into null, and `assertDeviceOk` throws on an error inside the answer. Failures
 * found here become a `WireCallError` that names the endpoint, while a rejection from the request
 * itself passes through unchanged.
 */
import { isRecord } from '@/common/records';
import { type DeviceRequest, operationOf } from '@/ext-framework/contract/device-api';
import { type SettingsForm, userConfig } from '@/ext-framework/core/base/write-settings';
import type { Lr310Ext } from '../device/lr310-ext';

/** The requests that the command port sends. */
export const wireEndpointNames = {
  GET_CONFIGS: 'getConfigs',
  GET_DEVICE_CONFIGS: 'getDeviceConfigs',
  GET_CONFIGS_BY_MQTT: 'getConfigsByMqtt',
  SET_CONFIGS: 'setConfigs',
  GET_STATUS: 'getStatus',
  FOCUS_CONTROL: 'focusControl',
  GET_FOCUS_INFO: 'getFocusInfo',
  SET_FOCUS_INFO: 'setFocusInfo',
  UPLOAD_GCODE: 'uploadGcode',
  UPLOAD_WALK_BORDER: 'uploadWalkBorder',
  REPLACE_WALK_BORDER: 'replaceWalkBorder',
  START_PROCESS: 'startProcess',
  PAUSE_PRINT: 'pausePrint',
  CANCEL_PRINT: 'cancelPrint',
  STOP_WALK_BORDER: 'stopWalkBorder',
  PROCESSING_PROGRESS: 'processing',
  ADDON_STATUS: 'addonStatus',
  RESET_FACTORY: 'resetFactory',
} as const;
/**
 * The union of the values, such as 'getStatus', and not of the keys, so a string outside the table
 * does not compile.
 */
export type WireEndpoint = (typeof wireEndpointNames)[keyof typeof wireEndpointNames];

/** The machine has not answered, or not with what was asked for. */
export class WireCallError extends Error {
  override readonly name = 'WireCallError';

  constructor(
    readonly endpoint: string,
    detail: string,
    override readonly cause?: unknown,
  ) {
    super(`[${endpoint}] ${detail}`);
  }
}

export async function invokeWireEndpoint<T = unknown>(
  ext: Pick<Lr310Ext, 'apis'>,
  endpoint: WireEndpoint,
  request?: DeviceRequest,
): Promise<T> {
  const send = operationOf(ext.apis, endpoint);
  if (!send) {
    const detail =
      'endpoint is not available on ext.apis (protocol table missing, or model-specific endpoint called without capability check)';
    throw new WireCallError(endpoint, detail);
  }
  console.debug('[wire] invoke', endpoint, request);
  // Without a request, the operation is called with no argument at all, so that a default
  // parameter or a count of arguments still works.
  return request ? send<T>(request) : send<T>();
}

/**
 * `typeof` gives 'object' for null and for arrays, so both are named apart: a list of three reads
 * "array(3)" in the error.
 */
function kindOf(value: unknown): string {
  if (value === null) return 'null';
  return Array.isArray(value) ? `array(${value.length})` : typeof value;
}

export function expectObject(endpoint: string, value: unknown): Record<string, unknown> {
  if (isRecord(value)) return value;
  throw new WireCallError(endpoint, `expected object response, got ${kindOf(value)}`);
}

export const objectOrNull = (value: unknown) => (isRecord(value) ? value : null);

/** Fails if the answer contains an error. Steps that run as one answer with a list, which was already checked. */
export function assertDeviceOk(endpoint: string, value: unknown): void {
  // An answer that is not a record, such as a plain text or nothing, has no error fields to read
  // and counts as accepted.
  if (!isRecord(value)) return;
  const { code, result } = value;
  // The code may come as a number or as text: 0 and '0' both pass, 7 fails, and so does 'E1',
  // which becomes NaN and thus differs from 0.
  if (code !== undefined && Number(code) !== 0) {
    throw new WireCallError(endpoint, `device returned code ${code}`);
  }
  if (result === 'error') throw new WireCallError(endpoint, 'device returned result=error');
}

/** The machine may answer a request normally, and refuse the settings in that answer. */
export const settingsForm: SettingsForm = {
  ...userConfig,
  assertTaken: (answer) => assertDeviceOk(wireEndpointNames.SET_CONFIGS, answer),
};
