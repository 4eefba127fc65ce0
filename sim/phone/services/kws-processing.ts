import { cp, readFile } from 'node:fs/promises';
import { folderMembers, type Member, writeZip } from '../archives';
import { APP_FOLDER } from '../files';
import type { NativeService, PhoneContext } from '../service';

/** The open project, as the canvas has saved it last. */
const OPEN_PROJECT = `${APP_FOLDER}/vyxFile.vyx`;

interface RipTask {
  taskId: string;
  workDir: string;
  sourceDir: string;
}

/** Tells how the open project is processed, and packs a printer's job out of the folder that the page has prepared. */
export function kwsProcessingService({ files, notices }: PhoneContext): NativeService {
  async function pack(
    sourceDir: string,
    zipPath: string,
    added: Member[] = [],
  ): Promise<{ zipPath: string }> {
    const target = await files.target(zipPath);
    const members = [...(await folderMembers(files.onDisk(sourceDir))), ...added];
    // When a print is repeated, the archive of the first one lies among its sources.
    await writeZip(
      members.filter(({ file }) => file !== target),
      target,
    );
    return { zipPath: files.fullPath(zipPath) };
  }

  return {
    /** The open project's processing data of all canvases; null without a project. */
    exportAllDeviceJson: async () => {
      const project = await readFile(files.onDisk(OPEN_PROJECT), 'utf8').catch(() => null);
      if (!project) return null;
      const { canvasId: currentCanvasId, device } = JSON.parse(project);
      return { currentCanvasId, device };
    },
    /** There is no mask: no part of the design is covered. */
    getSmartMaskPath: async () => '',
    /** The job refers to the printer's calibration as if it lay in the same folder. */
    prepareRipSourceZip: async ([{ sourceDir, workDir }]: [RipTask]) => {
      const calibration = await folderMembers(files.onDisk(`${workDir}/../../calibration`)).catch(() => []);
      const own = calibration.filter(({ name }) => !name.includes('/'));
      return pack(sourceDir, `${workDir}/input.zip`, own);
    },
    packageRipInputZip: ([{ sourceDir }]: [RipTask]) => pack(sourceDir, `${sourceDir}/output.zip`),
    /** Copies the files to where the task's preview is looked for: in the folder of the printer's model. */
    migrateRipTaskFiles: async ([{ taskId, sourceDir }]: [RipTask]) => {
      const [model] = files.fullPath(sourceDir).slice(`${APP_FOLDER}/`.length).split('/');
      const folder = `${APP_FOLDER}/${model}/task-preview/${taskId}`;
      await cp(files.onDisk(sourceDir), files.onDisk(folder), { recursive: true });
      await files.remove(sourceDir);
      return { zipPath: `${folder}/output.zip` };
    },
    updateUploadGcodeStatus: ([value]: [unknown]) => {
      notices.push({
        service: 'kwsProcessingService',
        method: 'updateUploadGcodeStatus',
        value,
        time: Date.now(),
      });
      return true;
    },
  };
}
