import { shallowRef } from 'vue';
import type { Ext } from '@/ext-framework/contract/ext';
import { PathPlanning } from '@/ext-framework/contract/planning';
import { createLogger } from '@/main/bridge/logger';
import { type CanvasManager, currentCanvas } from './editor-canvas';
import { normalizePathPlanning } from './path-planning';
import { ProjectDataSource } from './project-data-source';
import type { ExtensionValues } from './recommendation';
import { limitSpeeds } from './speed';

const logger = createLogger('[project-data]');

function valuesOf(ext: Ext): ExtensionValues {
  const { elementDataValues } = ext;
  return {
    id: ext.id,
    defaultDeviceValues: ext.deviceDataValues,
    defaultElementValue:
      typeof elementDataValues === 'function' ? elementDataValues.bind(ext) : elementDataValues,
    getSpeedScope: ext.getSpeedScope?.bind(ext),
    getProcessingTypes: ext.getProcessingTypes.bind(ext),
  };
}

// `shallowRef`: pages only need to know when the data source is replaced. Its records are too many to be observed.
const current = shallowRef<ProjectDataSource>();

/** The project's one data source, which follows the current device. */
export const DataSourceHolder = {
  get dataSource(): ProjectDataSource | undefined {
    return current.value;
  },

  init(ext: Ext, canvasManager: unknown): void {
    DataSourceHolder.clear();
    const dataSource = new ProjectDataSource(valuesOf(ext));
    // Without an editor module, `canvasManager` is a stand-in, which is a function.
    if (canvasManager && typeof canvasManager === 'object') {
      dataSource.canvasManager = canvasManager as CanvasManager;
    }
    current.value = dataSource;
    ext.dataSource = dataSource;
    currentCanvas(dataSource.canvasManager)?.clearSelected();
    logger.log('=> data source init', dataSource.data);
  },

  /** Uses another device's values for the records. Existing values stay. */
  update(ext: Ext): void {
    const dataSource = current.value;
    if (!dataSource) return;
    dataSource.ext = valuesOf(ext);
    const table = dataSource.typeTable;
    for (const [canvasId, { mode, data, displays }] of Object.entries(dataSource.data)) {
      // The project may have been opened before its machine was connected, so its path planning is still unset.
      if (data.pathPlanning === PathPlanning.NO_SUPPORT) normalizePathPlanning(data, ext.id, mode);
      Object.assign(data, dataSource.completeForm(mode, data));
      for (const display of Object.values(displays)) dataSource.completeValues(display, table);
      limitSpeeds(dataSource, canvasId);
    }
    ext.dataSource = dataSource;
  },

  clear(): void {
    current.value?.emit('reset');
    current.value?.dispose();
    current.value = undefined;
  },
};
