/** The version of the whole firmware. Some only tells that of its laser service. */
export const wholeVersion = (firmware: {
  package_version?: string;
  zerore_d3_uradirazedaz?: string;
}): string => firmware.package_version || firmware.zerore_d3_uradirazedaz || '';

export interface FirmwareFile {
  /** Content id of its package. */
  id: string;
  url: string;
  md5: string;
  name: string;
  fileSize: number;
  /** Only checked files are downloaded and uploaded. */
  checked: boolean;
  /** The update is forced. */
  advice?: boolean;
  blob?: Blob;
}

export interface ChangeLogEntry {
  id: string;
  en: string;
  zh: string;
  title: string;
  version: string;
  advice?: boolean;
  checked?: boolean;
}

/** The firmware that a device may install; a check that finds none answers null. */
export interface FirmwareCheckResult {
  shouldUpdate: boolean;
  changeLog: ChangeLogEntry[];
  latestVersion: string;
  /** The update must be installed before processing. */
  forceUpdate: boolean;
  mainForceUpdate?: boolean;
  importantVersion?: boolean;
  /** The app is too old for the package. */
  appVersionLow: boolean;
  files: FirmwareFile[];
  /** Version by package id. */
  versionMap: Record<string, string>;
  extras?: Record<string, unknown>[];
  subVersions?: Record<string, unknown>;
  totalSize: number;
  finalStep: unknown;
}
