import type { DeviceInfo } from './device-info';

/** The files of one job. The temporary task has an empty id, and its files are in "task/" itself. */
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
  /** Every read returns a new object, so keep the one whose id you set. */
  readonly tempTask: ProcessTaskFiles;
  /** The task last created for the serial number, else the temporary task. */
  getTask(snCode: string): ProcessTaskFiles;
  createTask(extId: string, snCode: string): ProcessTaskFiles;
  /** Restores the files of the device's running job, by the task id that the device reports. */
  checkTaskExist(ext: { id: string; deviceInfo: DeviceInfo }): void;
}
