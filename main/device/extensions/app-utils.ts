/*
 * Gathers helpers from the host's services, settings and shell in the one object that extensions
 * receive. Nearly all are handed on unchanged; the unit data gets a default, and the task list is
 * looked up late.
 */
import type { ExtAppUtils } from '@/ext-framework/contract/app-context';
import { getCacheUnit, getUnitData } from '@/main/services/process-params/length-units';
import { storage } from '@/main/services/process-params/prefixed-storage';
import { ProcessParamUtil } from '@/main/services/process-params/process-param-util';
import { ResourceUpdater } from '@/main/services/resource-updater';
import { taskManager } from '@/main/services/tasks/task-manager';
import { objectStores } from '@/main/settings';
import { gtmDeviceException } from '@/main/shell/analytics/tracking';
import { getDomain, getLocalUToken, getVYXStorage } from '@/main/shell/environment/environment';
import { request } from '@/main/shell/http/request';
import { ModuleService } from '@/main/shell/modules/module-service';

/** The host's helpers for extensions. */
export const appUtils: ExtAppUtils = {
  getVYXStorage,
  objectStores,
  getLocalUToken,
  getDomain,
  request,
  gtmDeviceException,
  getCacheUnit,
  // The default is taken at each call, so a changed unit counts from the next call on.
  getUnitData: (unit = getCacheUnit()) => getUnitData(unit),
  storage,
  updater: ResourceUpdater as unknown as ExtAppUtils['updater'],
  taskManager,
  // A getter, so the process service is asked at each access and not while this module loads.
  get taskListManager() {
    return ModuleService.processService().taskListManager;
  },
  processParamUtil: ProcessParamUtil,
};
