import { getActivePinia } from 'pinia';
import { createLogger } from '@/main/bridge/logger';
import type { AppStores } from './app-stores';

const logger = createLogger('[StoreServiceLocator]');

const STORE_IDS: Readonly<Record<keyof AppStores, string>> = {
  deviceService: 'deviceService',
  parameterTestingService: 'parameterTestingService',
  loginService: 'loginService',
  editorService: 'canvas_center_module',
  editorFontService: 'font_manager_module',
  previewEditorService: 'custom_editor_store',
  shopService: 'shopService',
  orderService: 'orderService',
  processService: 'processService',
  smartPaperService: 'smartPaperService',
  positionCaliService: 'positionCaliService',
  screenSaverService: 'screenSaverService',
  appUpdateService: 'appUpdateService',
  debugService: 'debugService',
  languageService: 'languageService',
  configService: 'configService',
};

/** All of its members are functions that do nothing. */
const emptyService: object = new Proxy({}, { get: () => () => undefined, has: () => true, set: () => true });

/** Finds stores by their id, so that the modules that own them need not be imported. */
export const StoreServiceLocator = {
  getService(id: string): object | undefined {
    const pinia = getActivePinia() as unknown as { _s: Map<string, object> } | undefined;
    if (!pinia) logger.warn('no store registry is active');
    return pinia?._s.get(id);
  },

  getServiceRequired(id: string): object {
    return StoreServiceLocator.getService(id) ?? emptyService;
  },

  createEmptyService(): object {
    return emptyService;
  },
};

/** The application's stores by name. If this host lacks a store, the empty service is returned. */
export const ModuleService = Object.fromEntries(
  Object.entries(STORE_IDS).map(([name, id]) => [name, () => StoreServiceLocator.getServiceRequired(id)]),
) as { [Name in keyof AppStores]: () => AppStores[Name] };
