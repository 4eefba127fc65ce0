import { getActivePinia } from 'pinia';
import { createLogger } from '@/main/bridge/logger';

const logger = createLogger('[StoreServiceLocator]');

// biome-ignore lint/suspicious/noExplicitAny: the stores belong to modules that this one does not know
type StoreService = any;

const STORE_IDS = {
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
} as const;

/** Every member of it reads as an operation that does nothing. */
const emptyService: StoreService = new Proxy(
  {},
  { get: () => () => undefined, has: () => true, set: () => true },
);

/** Finds stores by id without importing the modules that own them. */
export const StoreServiceLocator = {
  getService(id: string): StoreService | undefined {
    const pinia = getActivePinia() as unknown as { _s: Map<string, StoreService> } | undefined;
    if (!pinia) logger.warn('no store registry is active');
    return pinia?._s.get(id);
  },

  getServiceRequired(id: string): StoreService {
    return StoreServiceLocator.getService(id) ?? emptyService;
  },

  createEmptyService(): StoreService {
    return emptyService;
  },
};

/** The application's stores by well-known names; one that this host lacks answers as the empty service. */
export const ModuleService = Object.fromEntries(
  Object.entries(STORE_IDS).map(([name, id]) => [name, () => StoreServiceLocator.getServiceRequired(id)]),
) as Record<keyof typeof STORE_IDS, () => StoreService>;
