import type { Ext } from '@/ext-framework/contract/ext';
import type { ProjectDataSource } from '@/ext-framework/contract/project-data';

/** Holds the project's processing data, which follows the current device. */
export interface ProjectDataHolder {
  readonly dataSource?: ProjectDataSource;
  init(ext: Ext, canvasManager: unknown): void;
  /** Binds the data to another device's values; the records stay. */
  update(ext: Ext): void;
}

let holder: ProjectDataHolder | undefined;

/** The project data belongs to the shell, which builds on this layer. */
export function installProjectData(projectDataHolder: ProjectDataHolder): void {
  holder = projectDataHolder;
}

export function projectData(): ProjectDataHolder | undefined {
  return holder;
}
