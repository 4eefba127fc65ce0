import { isRecord } from '@/common/records';
import { FillPlanning, PathPlanning, ProcessPath } from '@/ext-framework/contract/planning';
import type { ProcessMode } from '@/ext-framework/contract/processing';
import type { DeviceFormValues } from '@/ext-framework/contract/project-data';

/** The modes in which each model supports path planning. */
export const pathPlanningModels: Record<string, readonly ProcessMode[] | undefined> = {
  Calder: ['LASER_PLANE', 'SUPER_LASER_PLANE'],
  CalderPro: ['LASER_PLANE', 'SUPER_LASER_PLANE', 'SCREEN_PRINT'],
  'CalderPro 2.0': ['LASER_PLANE', 'SUPER_LASER_PLANE', 'SCREEN_PRINT'],
  Brisel: ['LASER_PLANE', 'SCREEN_PRINT'],
  Fennow: ['LASER_PLANE', 'PASS_THROUGH'],
  Marrel: ['LASER_PLANE', 'FREE_PLANE'],
  Sablo: ['LASER_PLANE', 'FREE_PLANE'],
  LR350: ['LASER_PLANE', 'FREE_PLANE'],
  Halvik: ['LASER_PLANE'],
  SabloMax: ['LASER_PLANE', 'BATCH_PROCESS', 'RELIEF_PROCESS'],
  LR330: ['LASER_PLANE', 'BATCH_PROCESS', 'RELIEF_PROCESS'],
  FennowMax: ['LASER_PLANE', 'SCREEN_PRINT', 'FREE_COMBINATION'],
  MarrelS: ['LASER_PLANE', 'FREE_PLANE', 'HONEYCOMB_PANEL'],
};

const unsupported = { pathPlanning: PathPlanning.NO_SUPPORT, fillPlanning: FillPlanning.SEPARATE };

/** The path planning that corresponds to the `processPath` of an older project. */
const planningByPath: Record<string, DeviceFormValues | undefined> = {
  [ProcessPath.AUTO]: {
    pathPlanning: PathPlanning.AUTO,
    fillPlanning: FillPlanning.GROUP,
    isProcessByLayer: false,
    dreedyTsp: false,
  },
  [ProcessPath.LAYER]: {
    pathPlanning: PathPlanning.CUSTOM,
    fillPlanning: FillPlanning.SEPARATE,
    isProcessByLayer: true,
    dreedyTsp: false,
  },
};

/**
 * Adapts the form values of a stored project to what the model supports. The user's planning for another model is kept, as
 * the project may only once be opened without its machine.
 */
export function normalizePathPlanning(values: DeviceFormValues, model: string, mode: ProcessMode): void {
  const { pathPlanning, fillPlanning, processPath } = values;
  const isPlanned = pathPlanning && pathPlanning !== PathPlanning.NO_SUPPORT;
  if (!pathPlanningModels[model]?.includes(mode)) {
    if (isPlanned) values.planned = { pathPlanning, fillPlanning, processPath };
    Object.assign(values, unsupported);
  } else if (!isPlanned) {
    const { planned } = values;
    const isKept = isRecord(planned) && planned.processPath === processPath;
    Object.assign(values, isKept ? planned : planningByPath[String(processPath ?? ProcessPath.AUTO)]);
  }
}
