import { APP_FOLDER, type PhoneFiles } from '@/sim/phone/files';
import { plateDesign } from '../print-designs';

/** Makes a design for the UV printer the phone's open project. */
export async function openUvDesign(
  { files }: { files: PhoneFiles },
  mode = 'UV_PRINT',
  settings: object = {},
): Promise<{ path: string; id: string }> {
  const design = plateDesign(mode, settings);
  const path = `${APP_FOLDER}/vyxFile.vyx`;
  await files.write(path, JSON.stringify(design));
  return { path, id: design.canvasId };
}
