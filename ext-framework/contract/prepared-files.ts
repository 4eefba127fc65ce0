import { GcodeFileLayout } from '@/gcode/job/file-layout';
import { prepareExclusively } from '@/gcode/job/preparation-queue';
import type { FileHelper } from './file-service';

/** In the app data folder: the jobs that are made for each machine. */
export const PREPARED_FOLDER = 'prepared';

/** The phone puts the pictures of a film print into the folder of the model in which it has found the print. */
export const filmPrintsOf = (model: string) => `${model}/${PREPARED_FOLDER}`;

/** Printers have their prints drawn there. */
export const drawnPrintOf = (model: string) => `${model}/preview`;

const { gcodePath, borderPath, previewPath } = GcodeFileLayout;

/**
 * The user has gone: no machine gets what he has prepared, nor his last print once more. Also those of an earlier start
 * of the app, whose extensions were not loaded since.
 */
export function removePrepared(
  files: Pick<FileHelper, 'removeSync'>,
  { appDataPath, models }: { appDataPath: string; models: readonly string[] },
): Promise<unknown> {
  const ofModels = models.flatMap((model) => [filmPrintsOf(model), drawnPrintOf(model)]);
  const paths = [PREPARED_FOLDER, ...ofModels, gcodePath, borderPath, previewPath];
  return prepareExclusively(() =>
    Promise.all(paths.map((path) => files.removeSync(`${appDataPath}/${path}`))),
  );
}
