import { contentAt, contentOf, isSameContent } from '@/gcode/job/file-content';
import type { FileHelper } from '../../contract/file-service';
import { DESIGN, type JobDesign, JobFile, type PreparedJob } from './prepared-job';

interface Phone {
  readonly appDataPath: string;
  readonly fileHelper: Pick<FileHelper, 'calculateMd5' | 'exists' | 'read2Str' | 'statFile'>;
}

/**
 * Replaces a job that is incomplete because the phone has lost its power. The machine gets neither this job nor one that was
 * written for another machine.
 */
const LOST: PreparedJob = { folder: 'lost/', design: { processMode: '', elementsData: [] } };

/**
 * The path as it begins in the app's data folder. Native screens may name the same file in another form than the folder: an
 * iPhone with "/private" in front, Android without "localhost/". Other paths are returned unchanged.
 */
export function localPath(path: string, appDataPath: string): string {
  const home = `${appDataPath.replace(/^localhost\/+/, '/')}/`;
  const at = path.indexOf(home);
  return at < 0 ? path : path.slice(at + home.length);
}

/** The text of a file of the job. Empty if there is no such file. */
export async function readJobText({ appDataPath, fileHelper }: Phone, path: string): Promise<string> {
  const fullPath = `${appDataPath}/${path}`;
  return (await fileHelper.exists(fullPath)) ? fileHelper.read2Str(fullPath) : '';
}

/**
 * Whether the program still has the content that was noted. A phone that loses its power right after it was written may keep
 * half of it, or only zeros.
 */
export async function isProgramKept(
  { appDataPath, fileHelper }: Phone,
  path: string,
  noted: string,
): Promise<boolean> {
  const found = await contentOf(fileHelper, appDataPath, path);
  return found === undefined || isSameContent(contentAt(undefined, found), noted);
}

/** The job whose files lie in the folder. */
export async function openJob(phone: Phone, folder: string): Promise<PreparedJob> {
  const design = JSON.parse((await readJobText(phone, folder + DESIGN)) || 'null') as JobDesign | null;
  return { folder, design: design ?? undefined };
}

/** The same for a job from before a restart of the app. `noted` is the content that its program had. */
export async function reopenJob(phone: Phone, folder: string, noted = ''): Promise<PreparedJob> {
  if (noted && !(await isProgramKept(phone, folder + JobFile.program, noted))) return LOST;
  return openJob(phone, folder).catch((error) => {
    if (error instanceof SyntaxError) return LOST;
    throw error;
  });
}
