import { createTaggedLogger } from '@/common/log';
import {
  registerBleEndpoints,
  registerCm420Endpoints,
  registerCommonEndpoints,
  registerFennowMaxEndpoints,
  registerHeatPressEndpoints,
  registerLaserEndpoints,
  registerLr310Endpoints,
  registerPmEndpoints,
  registerPrinterEndpoints,
} from '../groups/families';
import { registerDemoEndpoints } from './demo-endpoints';
import { dispatch } from './dispatch';
import { watchForHeldCalls } from './held-calls';

export { BusinessError } from '@/common/business-error';
export { ProtocolErrorCode, SUCCESS_CODE } from './envelope';
export { defineEvent, defineState, eventRegistry, stateRegistry } from './notifications';
export { registerHandler } from './registry';
export { dispatch };

declare global {
  var __orvelBridgeDispatch: ((url: string, payload?: unknown) => Promise<string>) | undefined;
}

const logger = createTaggedLogger('[BridgeRpc]');

/** The groups of endpoints. If two endpoints have the same url, the second one makes the registration fail. */
const endpointGroups = [
  registerDemoEndpoints,
  registerCommonEndpoints,
  registerBleEndpoints,
  registerPmEndpoints,
  registerLaserEndpoints,
  registerPrinterEndpoints,
  registerHeatPressEndpoints,
  registerFennowMaxEndpoints,
  registerCm420Endpoints,
  registerLr310Endpoints,
];

/** Lets the native side call the page. */
export function initBridgeRpc(): void {
  mountBridgeDispatch();
  registerAllEndpointGroups();
  watchForHeldCalls();
}

function registerAllEndpointGroups(): void {
  for (const register of endpointGroups) register();
}

function mountBridgeDispatch(): void {
  if (globalThis.__orvelBridgeDispatch) {
    logger.warn('initBridge called more than once; existing dispatch retained');
    return;
  }
  globalThis.__orvelBridgeDispatch = dispatch;
  logger.log('dispatcher mounted at window.__orvelBridgeDispatch');
}
