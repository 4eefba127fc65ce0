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
 * The program that the machine is asked to send. Nothing for a file that is missing or empty. The native side writes it
 * where it likes; but in its usual place the program of another machine may lie by now.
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
  // That of a photo is large: as one text it would keep the page from everything else, a cancel too.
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

/** The job needs the infrared laser warm. */
export const needsPreheat = (program: Blob): Promise<boolean> => hasLine(program, /^[^\S\n]*G22[^\S\n]*$/m);
