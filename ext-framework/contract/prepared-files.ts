import { GcodeFileLayout } from '@/gcode/job/file-layout';
import { prepareExclusively } from '@/gcode/job/preparation-queue';
import type { FileHelper } from './file-service';

/** In the app data folder: the jobs that are made for each machine. */
export const PREPARED_FOLDER = 'prepared';

/**
 * The folder for the pictures of a film print. The phone puts them into the folder of the model to which the print belongs.
 */
export const filmPrintsOf = (model: string) => `${model}/${PREPARED_FOLDER}`;

/** The folder in which the prints of a printer are drawn. */
export const drawnPrintOf = (model: string) => `${model}/preview`;

const { gcodePath, borderPath, previewPath } = GcodeFileLayout;

/**
 * Called when the user has signed out: no machine may get what he has prepared, nor repeat his last print. Also removes
 * files from before a restart of the app, whose extensions have not been loaded since.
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
