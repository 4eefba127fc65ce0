/*
 * Turns the extension object into the FontHost that the font code talks to. The two requests to
 * the machine look up their operation by name at each call and reject when it is absent. The other
 * members read or call the extension when they are used, so a changed version or mirror is seen
 * without building a new host.
 */
import { isRecord } from '@/common/records';
import { type DeviceRequest, operationOf } from '@/ext-framework/contract/device-api';
import type { Ew550Ext } from '../ew550-ext';
import type { FontHost } from './font-host';

export function buildFontHost(ext: Ew550Ext): FontHost {
  const call = async (name: string, request: DeviceRequest = {}) => {
    const operation = operationOf(ext.apis, name);
    if (operation) return operation(request);
    throw new Error(`[EW550 fontSupplement] apis.${name} 不可用（宿主未注入协议）`);
  };
  return {
    getFontStatus: () => call('getFontStatus'),
    sendFontPackage: (record) => call('sendFontPackage', { data: record }),
    getConfigMirror: () => ext.configs.known,
    getFirmwareVersion: () => firmwareVersionOf(ext.deviceInfo),
    declaresFontSupport: () => ext.fontSupportDeclared,
    emitProgress: (stage, extra) => ext.emitFontProgress(stage, extra),
    logInfo: (...line) => ext.logInfo(...line),
    logWarn: (...line) => ext.logWarn(...line),
  };
}

/** The version of the main application, which draws the names. */
function firmwareVersionOf({ firmware, version = '' }: Ew550Ext['deviceInfo']): string {
  const { package_version: packageVersion, version: parts } = (firmware ?? {}) as Record<string, unknown>;
  const masterApp = isRecord(parts) ? parts.masterApp : undefined;
  // The first text that is not empty wins: masterApp, then package_version, then the plain
  // version. With an empty masterApp and package_version '1.2' the result is '1.2'.
  return [masterApp, packageVersion].find((text) => typeof text === 'string' && text)?.toString() ?? version;
}
