import { assertWithinBed } from '@/ext-framework/core/checks/bed-limits';
import { createGeneratorPlatform, type GeneratorHost } from '@/gcode/host';
import { prepareVyxContext } from '@/gcode/project-context';
import type { FennowMaxExt } from '../device/fennow-max-ext';

/** Where the phone keeps the open project, in the app data folder. */
export const OPEN_PROJECT = 'vyxFile.vyx';

/** Fails for a design that lies beyond the bed. */
export async function parseOpenProject(ext: FennowMaxExt, isWalkBorder: boolean): Promise<void> {
  const { appDataPath, fileHelper: fs, zqm } = ext;
  const platform = createGeneratorPlatform({ appDataPath, fs, zqm } as unknown as GeneratorHost);
  const { canvasData, deviceData } = await prepareVyxContext(platform, `${appDataPath}/${OPEN_PROJECT}`, {});
  await ext.processing.parseData({ isWalkBorder, canvasData, deviceData });
  assertWithinBed(ext, ext.dataParser!);
}

/** Makes the job of the open project, and sends it to the machine unless it is cancelled meanwhile. */
export async function sendOpenProject(ext: FennowMaxExt, onProgress: (fraction: number) => void) {
  const ordered = ext.orders.begin('job');
  await parseOpenProject(ext, false);
  await ext.programs.prepare(async () => {
    const program = await ext.gcodeBuilder.processGcode();
    if (program?.code !== 0) throw new Error('The program could not be made.', { cause: program });
  });
  ordered.throwIfAborted();
  let result = '';
  await ext.processing.uploadGCode(
    onProgress,
    () => undefined,
    (check) => {
      result ||= check;
    },
  );
  if (result !== 'success') throw new Error(ext.resolveCheckCode(result) ?? result);
}

export async function frameOpenProject(ext: FennowMaxExt): Promise<void> {
  const ordered = ext.orders.begin('frame');
  await parseOpenProject(ext, true);
  ordered.throwIfAborted();
  await ext.processing.walkBorder();
}
