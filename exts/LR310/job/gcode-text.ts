import { failureText } from '@/common/failure-text';
import { JobFile } from '@/ext-framework/processing/job/prepared-job';
import { GcodeFileLayout } from '@/gcode/job/file-layout';
import { prepareExclusively } from '@/gcode/job/preparation-queue';
import type { Lr310Ext } from '../device/lr310-ext';

/** Where the program may lie for the file service, whose paths begin in the app's data folder. */
function candidatePaths(path: string, appDataPath: string): string[] {
  const home = `${appDataPath}/`;
  const files = path.indexOf('/files/');
  return [
    ...new Set([
      ...(path.startsWith(home) ? [path.slice(home.length)] : []),
      ...(files < 0 ? [] : [path.slice(files + '/files/'.length)]),
      path,
    ]),
  ];
}

/**
 * The text of the program that the machine is asked to send. Nothing for a file that is missing or empty. The native
 * side writes it where it likes; but in its usual place the program of another machine may lie by now.
 */
export function readJob(ext: Lr310Ext, path: string): Promise<string | undefined> {
  if (!candidatePaths(path, ext.appDataPath).includes(GcodeFileLayout.gcodePath))
    return readGcodeText(ext, path);
  return prepareExclusively(async () => {
    try {
      const { folder } = await ext.programs.take([JobFile.program]);
      return await readGcodeText(ext, folder + JobFile.program);
    } catch (error) {
      ext.logError('[processing-upload] no job', failureText(error));
      return undefined;
    }
  });
}

async function readGcodeText(ext: Lr310Ext, path: string): Promise<string | undefined> {
  const { fileHelper, appDataPath } = ext;
  const candidates = candidatePaths(path, appDataPath);
  const ways = [
    (candidate: string) => fileHelper.readString(candidate),
    async (candidate: string) => (await fileHelper.readBlob(candidate)).text(),
  ];
  for (const candidate of candidates) {
    for (const read of ways) {
      try {
        const text = await read(candidate);
        if (typeof text === 'string' && text.trim()) return text;
        ext.logInfo('[processing-upload] empty program', candidate);
      } catch (error) {
        ext.logInfo('[processing-upload] program not read', candidate, failureText(error));
      }
    }
  }
  ext.logError('[processing-upload] no program', candidates);
  return undefined;
}

/** The job needs the infrared laser warm. */
export const needsPreheat = (gcode: string): boolean => /^[^\S\n]*G22[^\S\n]*$/m.test(gcode);
