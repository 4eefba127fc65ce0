import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';

export interface PrinterPaths {
  /** The app's folder, with forward slashes and none at its end. */
  base: string;
  /** In the app's folder, for the open project. */
  project: string;
}

export function printerPaths({ appDataPath, appContext, id }: DeviceExtBase): PrinterPaths {
  return {
    base: appDataPath.replaceAll('\\', '/').replace(/\/+$/, ''),
    project: `temp_project/${appContext.projectId ?? id}`,
  };
}
