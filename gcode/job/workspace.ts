import type { FileProcessor } from './files';
import type { ProcessManifest } from './manifest';
import type { JobPlatform } from './platform';

/** What the steps of one job's preparation share. */
export interface JobWorkspace {
  readonly platform: JobPlatform;
  readonly source: ProcessManifest;
  /** The job folder, absolute and with a slash at its end. */
  readonly folder: string;
  readonly files: FileProcessor;
}
