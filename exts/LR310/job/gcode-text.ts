import { failureText } from '@/common/failure-text';
import { localPath } from '@/ext-framework/processing/job/job-folder';
import { JobFile } from '@/ext-framework/processing/job/prepared-job';
import { GcodeFileLayout } from '@/gcode/job/file-layout';
import { prepareExclusively } from '@/gcode/job/preparation-queue';
import type { Lr310Ext } from '../device/lr310-ext';

/** The paths at which the file service may find the program, as its own begin in the app's data folder. */
function candidatePaths(path: string, appDataPath: string): string[] {
  const files = path.indexOf('/files/');
  const inFiles = files < 0 ? [] : [path.slice(files + '/files/'.length)];
  return [...new Set([localPath(path, appDataPath), ...inFiles, path])];
}

/**
 * The program that the native side wants to send; undefined if the file is missing or empty. It may lie anywhere. But in the
 * usual place another machine's program may lie by now, so there the prepared job is taken.
 */
export function readJob(ext: Lr310Ext, path: string): Promise<Blob | undefined> {
  if (!candidatePaths(path, ext.appDataPath).includes(GcodeFileLayout.gcodePath))
    return readProgram(ext, path);
  return prepareExclusively(async () => {
    try {
      const { folder } = await ext.programs.take([JobFile.program]);
      return await readProgram(ext, folder + JobFile.program);
    } catch (error) {
      ext.logError('[processing-upload] no job', failureText(error));
      return undefined;
    }
  });
}

async function readProgram(ext: Lr310Ext, path: string): Promise<Blob | undefined> {
  const { fileHelper, appDataPath } = ext;
  const candidates = candidatePaths(path, appDataPath);
  // The program of a photo is large. Read as one text, it would block the page, and with it even a cancel.
  const ways = [
    (candidate: string) => fileHelper.readBlob(candidate),
    async (candidate: string) => new Blob([(await fileHelper.readString(candidate)) ?? '']),
  ];
  for (const candidate of candidates) {
    for (const read of ways) {
      try {
        const program = await read(candidate);
        if (await hasLine(program, /\S/)) return program;
        ext.logInfo('[processing-upload] empty program', candidate);
      } catch (error) {
        ext.logInfo('[processing-upload] program not read', candidate, failureText(error));
      }
    }
  }
  ext.logError('[processing-upload] no program', candidates);
  return undefined;
}

/** In bytes. */
const PIECE = 2 ** 20;

async function hasLine(program: Blob, pattern: RegExp): Promise<boolean> {
  let begun = '';
  for (let at = 0; at < program.size; at += PIECE) {
    const text = begun + (await program.slice(at, at + PIECE).text());
    const end = text.lastIndexOf('\n') + 1;
    if (pattern.test(text.slice(0, end))) return true;
    begun = text.slice(end);
  }
  return pattern.test(begun);
}

/** Whether the job needs the infrared laser to be warm. */
export const needsPreheat = (program: Blob): Promise<boolean> => hasLine(program, /^[^\S\n]*G22[^\S\n]*$/m);
