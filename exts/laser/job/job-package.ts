import { failureText } from '@/common/failure-text';
import { formatTime } from '@/common/local-time';
import type { Logger } from '@/common/log';
import { writeWhole } from '@/common/whole-file';
import { JobFile, NO_PROGRAM, type PreparedJob } from '@/ext-framework/processing/job/prepared-job';
import { copyWhole } from '@/ext-framework/processing/job/task-files';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { jobFiles } from './job-files';
import { type CanvasFacts, resolveCurrentCanvas } from './project-canvas';

const PREVIEW_SIZE = { width: 200, height: 200 };

export const packagePath = ({ appDataPath }: SabloMaxDevice, { folder }: PreparedJob) =>
  `${appDataPath}/${folder}${JobFile.package}`;

/** Packs the job into its "orvel.xf". The estimate is in seconds. */
export async function packJob(
  ext: SabloMaxDevice,
  logger: Logger,
  job: PreparedJob,
  estimate = storedEstimate(ext),
): Promise<void> {
  const files = jobFiles(ext);
  const { appDataPath } = ext;
  const parts = `${job.folder}tar/`;
  const description = describeJob(ext, job, await canvasFacts(ext, job, logger), estimate);
  logger.log('[processor] createTarFile', description.mode, description.light, job.folder);
  const source = (name: string) => `${appDataPath}/${job.folder}${name}`;
  const target = (name: string) => `${appDataPath}/${parts}${name}`;
  await files.writeData(target('description.json'), JSON.stringify(description));
  await copyWhole(files, source(JobFile.program), target('motion.gcode'));
  // The phone may report a copy that it hasn't made.
  if (!(await files.exists(target('motion.gcode')))) throw new Error(NO_PROGRAM);
  if (await files.exists(source(JobFile.frame))) {
    await files.copy(source(JobFile.frame), target('border.gcode'));
  } else await files.writeData(target('border.gcode'), '');

  const members = ['border.gcode', 'motion.gcode', 'description.json'];
  if (await files.exists(source(JobFile.preview))) {
    const oldFile = job.folder + JobFile.preview;
    const newFile = `${parts}preview.jpg`;
    try {
      await files.copyFileToNewFile({ oldFile, newFile, isResizeImg: true, size: PREVIEW_SIZE });
      members.unshift('preview.jpg');
    } catch (error) {
      // A job also runs without its picture.
      logger.error('[processor] preview', failureText(error));
    }
  }
  // Written as a whole, as a repeated job is sent with the package that is there.
  await writeWhole(files, packagePath(ext, job), async () => {
    // The file service doesn't throw when it fails.
    const isPacked = await files.createTarFile(members, parts, job.folder + JobFile.package);
    if (!isPacked) throw new Error('The job could not be packed.');
  });
  await files.removeSync(`${appDataPath}/${parts}`);
}

/** The mode and the lights of the job's design. If the design doesn't name them, the native screens are asked. */
async function canvasFacts(
  ext: SabloMaxDevice,
  { design }: PreparedJob,
  logger: Logger,
): Promise<CanvasFacts> {
  const { jobUsage, canvasId } = ext;
  const mode = design?.processMode ?? ext.processingMode;
  // Taken from this job's design, as the machine may work on another job, or another one be prepared by now.
  const lights = Object.keys(jobUsage.lightsOf(design));
  if (mode && lights.length > 0) return { mode, lights };
  const found = await resolveCurrentCanvas(canvasId, logger);
  return { mode: mode ?? found.mode, lights: lights.length > 0 ? lights : found.lights };
}

/** The machine reads the fields in this order. */
function describeJob(
  { config, jobUsage }: SabloMaxDevice,
  { design }: PreparedJob,
  { mode, lights }: CanvasFacts,
  estimate?: number,
) {
  const isTimed = config.countTimeModes?.some((timed) => timed === mode);
  return {
    mode,
    light: lights.length === 2 ? 'mixed' : lights[0],
    create_time: formatTime(new Date(), 'YYYY/MM/DD HH:mm:ss'),
    axis: Object.keys(jobUsage.axesOf(design)).join(','),
    time: isTimed && estimate !== undefined && estimate !== -1 ? String(Math.round(estimate)) : undefined,
  };
}

function storedEstimate({ appContext }: SabloMaxDevice): number | undefined {
  const seconds = Number.parseFloat(String(appContext.generateTotalTime));
  return Number.isNaN(seconds) ? undefined : seconds;
}
