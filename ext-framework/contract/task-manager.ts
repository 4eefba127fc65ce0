import type { DeviceInfo } from './device-info';

/** The files of one job. The task with the empty id is the temporary one: its files lie in "task/" itself. */
export interface ProcessTaskFiles {
  id: string;

  // Relative to the app data folder.
  readonly gcode: string;
  readonly gcodeRoot: string;
  readonly gcodeTaskPath: string;
  readonly border: string;
  readonly preview: string;
  readonly currentTaskPreview: string;
  readonly originalData: string;

  // Absolute.
  readonly gcodePath: string;
  readonly gcodeRootPath: string;
  readonly borderPath: string;
  readonly originalDataPath: string;
  readonly currentTaskPreviewPath: string;
  readonly headPath: string;
  readonly tailPath: string;
  readonly tarPath: string;
  readonly manifest: string;
  readonly borderManifest: string;
}

export interface TaskManager {
  /** A new object at every read: keep the one whose id you set. */
  readonly tempTask: ProcessTaskFiles;
  /** The task last created for the serial number, else the temporary task. */
  getTask(snCode: string): ProcessTaskFiles;
  createTask(extId: string, snCode: string): ProcessTaskFiles;
  /** Gives the device's running job its files back, by the task id that the device reports. */
  checkTaskExist(ext: { id: string; deviceInfo: DeviceInfo }): void;
}
