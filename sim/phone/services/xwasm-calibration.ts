/*
 * Answers the result of a calibration from `marks.json` in the folder of the pictures, without
 * looking at any picture. The action decides the shape of the result, which is sent as JSON text.
 */
import { readFile } from 'node:fs/promises';
import type { NativeService, PhoneContext } from '../service';

interface Marks {
  isBlocked?: boolean;
  [mark: string]: unknown;
}

const BOTH_HEADS_BLOCKED = 27;

/** Reads the pictures of a print-head calibration. The simulated printers describe the contents of theirs in a file. */
export function calibrationKit({ files }: PhoneContext): NativeService {
  const readMarks = async (folder: string): Promise<Marks> =>
    JSON.parse(await readFile(files.onDisk(`${folder}/marks.json`), 'utf8'));

  async function measure(action: string, folder: string): Promise<object> {
    // This action has two passes, each in a folder of its own. If just the first is blocked, the
    // result is [1, 0].
    if (action === 'nozzleCal') {
      const passes = await Promise.all(['first', 'second'].map((pass) => readMarks(`${folder}/${pass}`)));
      return { nozzle: passes.map(({ isBlocked }) => (isBlocked ? 1 : 0)) };
    }
    // `isBlocked` is split off, so that it doesn't appear among the values.
    const { isBlocked, ...value } = await readMarks(folder);
    if (action !== 'nozzle') return { value };
    if (isBlocked) return { result: 'failed', detectStatus: BOTH_HEADS_BLOCKED };
    return { paramStep: 4, paramWhiteY: 2 };
  }

  return {
    getDtfCameraCalibResultSync: async ([action, folder]: [string, string]) => ({
      code: 0,
      message: 'success',
      calibResultInfo: JSON.stringify(await measure(action, folder)),
    }),
  };
}
