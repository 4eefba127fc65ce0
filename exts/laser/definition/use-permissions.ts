import type { ProcessMode } from '@/ext-framework/contract/processing';

/** The modes in which each feature exists. */
export const usePermissions = {
  realTimeWalkBorder: ['LASER_PLANE', 'RELIEF_PROCESS'],
  uAxisMode: ['LASER_CYLINDER', 'CONVEYOR_EXTENSION'],
  zAxisMode: [],
  backupFile: ['LASER_CYLINDER', 'LASER_PLANE'],
  smartFill: ['LASER_PLANE', 'CONVEYOR_EXTENSION'],
  walkBorderScan: ['LASER_CYLINDER', 'CONVEYOR_EXTENSION'],
  saveProcessPhoto: ['LASER_PLANE', 'LASER_CYLINDER', 'CONVEYOR_EXTENSION'],
  canTrimming: [],
  canOverScan: [],
} satisfies Record<string, ProcessMode[]>;
