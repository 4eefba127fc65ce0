/*
 * Derives the names of a task's files from its id, which the constructor composes and a later
 * assignment may replace. The paths are worked out at each access, so a new id or app data folder
 * takes effect at once. One group of getters is relative to the app data folder, the other puts
 * that folder in front. Only `getManifestData` looks at the files themselves.
 */
import { isSafePathPart } from '@/common/ids';
import type { ProcessTaskFiles as TaskFiles } from '@/ext-framework/contract/task-manager';
import { getAppDataPath } from '../../bridge/app-home';
import { fileHelper } from '../file-helper';

const TASK_FOLDER = 'task/';

/**
 * The names and paths of the files of one task. The task with an empty id is the temporary one, whose files are directly in
 * the task folder.
 */
export class ProcessTaskFiles implements TaskFiles {
  private name = '';

  constructor(extId = '', snCode = '', platform = '') {
    // Without an extension id the id is empty, whatever the other arguments are. Empty parts are
    // dropped: 'LR310' and 'SN1' at time 17 give LR310_SN1_17, with no underscore in front for the
    // missing platform. The assignment goes through the setter, so the serial number is checked as
    // well.
    this.id = extId && [platform, extId, snCode, Date.now()].filter(Boolean).join('_');
  }

  get id(): string {
    return this.name;
  }

  /** The id is the name of the task's folder, and may come from a machine. It must not lead to another folder. */
  set id(id: string) {
    // An id that is refused keeps only letters, digits, underscores and hyphens: '../../main'
    // becomes 'main'. If nothing remains, the id is empty and the files are those of the temporary
    // task.
    this.name = isSafePathPart(id) ? id : id.replace(/[^\w-]/g, '');
  }

  // Relative to the app data folder

  get gcodeTaskPath(): string {
    return TASK_FOLDER;
  }
  get gcodeRoot(): string {
    // The id 'a' gives task/a/. The slash at the end is part of the value, because the other
    // getters append file names directly.
    return this.id ? `${TASK_FOLDER}${this.id}/` : TASK_FOLDER;
  }
  get taskIdDataPath(): string {
    return this.gcodeRoot;
  }
  get gcode(): string {
    return `${this.gcodeRoot}gcode.txt`;
  }
  get fennowPreviewGCode(): string {
    return `${this.gcodeRoot}fennow_preview.txt`;
  }
  get preview(): string {
    return `${this.gcodeRoot}preview.png`;
  }
  get currentTaskPreview(): string {
    return `${this.gcodeRoot}currentTaskPreview.png`;
  }
  get originalData(): string {
    return `${this.gcodeRoot}originalData/`;
  }
  get border(): string {
    return `${this.gcodeRoot}border.txt`;
  }
  get tar(): string {
    // Unlike the other relative paths, this one begins with a slash: /task/a/orvel.xf.
    return `/${this.gcodeRoot}orvel.xf`;
  }

  // Full paths

  get gcodeRootPath(): string {
    return `${getAppDataPath()}/${this.gcodeRoot}`;
  }
  get gcodePath(): string {
    return `${this.gcodeRootPath}gcode.txt`;
  }
  get fennowPreviewGCodePath(): string {
    return `${this.gcodeRootPath}fennow_preview.txt`;
  }
  get gcodePreviewPath(): string {
    return `${this.gcodeRootPath}gcode_preview.txt`;
  }
  get borderPath(): string {
    return `${this.gcodeRootPath}border.txt`;
  }
  get headPath(): string {
    return `${this.gcodeRootPath}head.txt`;
  }
  get tailPath(): string {
    return `${this.gcodeRootPath}tail.txt`;
  }
  get tarPath(): string {
    return `${this.gcodeRootPath}orvel.xf`;
  }
  get originalDataPath(): string {
    // Has no slash at the end, unlike `originalData`, so `manifestFolder` adds one.
    return `${this.gcodeRootPath}originalData`;
  }
  get previewPath(): string {
    return `${this.gcodeRootPath}preview.png`;
  }
  get currentTaskPreviewPath(): string {
    return `${this.gcodeRootPath}currentTaskPreview.png`;
  }
  get processingSnapshotPath(): string {
    return `${this.gcodeRootPath}processingSnapshot.png`;
  }
  get prnPath(): string {
    return `${this.gcodeRootPath}PV21.prn`;
  }
  get pdPath(): string {
    return `${this.gcodeRootPath}PV21.pd`;
  }
  get preLook(): string {
    return `${this.gcodeRootPath}preLook.png`;
  }
  get preLookThumb(): string {
    return `${this.gcodeRootPath}preLook.thumb.png`;
  }
  get whiteLayerPath(): string {
    return `${this.gcodeRootPath}whiteLayer.jpg`;
  }
  get prnParamPath(): string {
    return `${this.gcodeRootPath}prn_param.json`;
  }
  get adobeIccPath(): string {
    return `${this.gcodeRootPath}AdobeRGB1998.icc`;
  }
  get caliPath(): string {
    return `${this.gcodeRootPath}printerCali.json`;
  }
  get workDes(): string {
    return `${this.gcodeRootPath}workDes.json`;
  }
  get manifest(): string {
    return `${this.manifestFolder}manifest.json`;
  }
  get borderManifest(): string {
    return `${this.manifestFolder}borderManifest.json`;
  }

  optionalIccPath(name: string): string {
    return this.gcodeRootPath + name;
  }

  /** The data from which the job was made, or else its frame; undefined if neither exists. */
  async getManifestData(): Promise<unknown> {
    // The order sets the priority. Both files are looked up at once, but `find` takes the first
    // that exists, so the border is read only if the job's manifest is missing.
    const paths = [this.manifest, this.borderManifest];
    const found = await Promise.all(paths.map((path) => fileHelper.exists(path)));
    const path = paths.find((_, at) => found[at]);
    return path && fileHelper.read2JSON(path);
  }

  /**
   * With the app data folder /data, the task 'a' has its manifests in /data/task/a/, but the
   * temporary task has them in /data/task/originalData/.
   */
  private get manifestFolder(): string {
    return this.id ? this.gcodeRootPath : `${this.originalDataPath}/`;
  }
}
