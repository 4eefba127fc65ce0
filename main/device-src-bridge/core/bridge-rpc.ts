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

/** The endpoint families; of two endpoints with one url the first stands and the second stops the start. */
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

/** Opens the page to calls of the native side. */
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
