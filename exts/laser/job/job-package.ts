import { formatTime } from '@/common/local-time';
import type { Logger } from '@/common/log';
import { GcodeFileLayout } from '@/gcode/job/file-layout';
import { prepareExclusively } from '@/gcode/job/preparation-queue';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { type JobFiles, jobFiles } from './job-files';
import { type CanvasFacts, resolveCurrentCanvas } from './project-canvas';

const PREVIEW_SIZE = { width: 200, height: 200 };

export interface PackageOptions {
  /** Relative to the app data folder; by default the one that the page has drawn. */
  previewPath?: string;
  /** Seconds. */
  estimate?: number;
}

/** Packs the prepared job into the machine's "orvel.xf". */
export async function packJob(
  ext: SabloMaxDevice,
  logger: Logger,
  { previewPath = ext.snResourcePath.previewPath, estimate = storedEstimate(ext) }: PackageOptions,
): Promise<void> {
  const files = jobFiles(ext);
  const { programs } = ext;
  const { tarDir, tarXf } = ext.snResourcePath;
  const folder = `${ext.appDataPath}/${tarDir}`;
  await prepareExclusively(async () => {
    const program = await programs.find(GcodeFileLayout.gcodePath);
    if (!program) throw new Error('There is no program to send.');
    const facts = await canvasFacts(ext, logger);
    const description = describeJob(ext, facts, estimate);
    logger.log('[processor] createTarFile', description.mode, description.light, previewPath);
    await files.writeData(`${folder}description.json`, JSON.stringify(description));
    await files.copy(program, `${folder}motion.gcode`);
    programs.noteSent();
    // The task was made of what lay on the phone then, which may be another machine's program.
    const task = ext.taskManager.getTask(ext.deviceInfo.snCode ?? '');
    if (task.id) await files.copy(program, task.gcode);
    const frame = await programs.find(GcodeFileLayout.borderPath);
    if (frame) await files.copy(frame, `${folder}border.gcode`);
    else await files.writeData(`${folder}border.gcode`, '');

    const members = ['border.gcode', 'motion.gcode', 'description.json'];
    if (await isPreviewFresh(files, previewPath, logger)) {
      const newFile = `${tarDir}preview.jpg`;
      await files.copyFileToNewFile({ oldFile: previewPath, newFile, isResizeImg: true, size: PREVIEW_SIZE });
      members.unshift('preview.jpg');
    }
    // The file service keeps its failures to itself, and the package of the job before would be sent.
    if (!(await files.createTarFile(members, tarDir, tarXf))) throw new Error('The job could not be packed.');
  });
}

/** What is known of the job's design; for the rest the native screens are asked. */
async function canvasFacts(ext: SabloMaxDevice, logger: Logger): Promise<CanvasFacts> {
  const { programs, lightUsed, canvasId } = ext;
  const mode = programs.design?.processMode ?? ext.processingMode;
  const lights = Object.keys(lightUsed);
  if (mode && lights.length > 0) return { mode, lights };
  const found = await resolveCurrentCanvas(canvasId, logger);
  return { mode: mode ?? found.mode, lights: lights.length > 0 ? lights : found.lights };
}

/** The machine reads the fields in this order. */
function describeJob({ axisUsed, config }: SabloMaxDevice, { mode, lights }: CanvasFacts, estimate?: number) {
  const isTimed = config.countTimeModes?.some((timed) => timed === mode);
  return {
    mode,
    light: lights.length === 2 ? 'mixed' : lights[0],
    create_time: formatTime(new Date(), 'YYYY/MM/DD HH:mm:ss'),
    axis: Object.keys(axisUsed).join(','),
    time: isTimed && estimate !== undefined && estimate !== -1 ? String(Math.round(estimate)) : undefined,
  };
}

function storedEstimate({ appContext }: SabloMaxDevice): number | undefined {
  const seconds = Number.parseFloat(String(appContext.generateTotalTime));
  return Number.isNaN(seconds) ? undefined : seconds;
}

/** A preview that is older than the program shows the job before. */
async function isPreviewFresh(files: JobFiles, previewPath: string, logger: Logger): Promise<boolean> {
  const preview = (await files.statFile(previewPath))?.mtimeMs;
  const program = (await files.statFile(GcodeFileLayout.gcodePath))?.mtimeMs;
  const isFresh = preview !== undefined && !(program !== undefined && program > preview);
  const times = { preview, program, isFresh };
  logger.log('[processor] createTarFile preview gate', previewPath, preview !== undefined, times);
  return isFresh;
}
