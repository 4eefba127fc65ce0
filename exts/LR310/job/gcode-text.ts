import { failureText } from '@/common/failure-text';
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

/** The text of a program that the native side has written. Nothing for a file that is missing or empty. */
export async function readGcodeText(ext: Lr310Ext, path: string): Promise<string | undefined> {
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
