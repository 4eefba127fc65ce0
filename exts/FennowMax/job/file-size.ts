import type { FennowMaxExt } from '../device/fennow-max-ext';

/** In bytes; the phone's file service takes paths that begin in the app's folder. */
export async function fileSize(
  { fileHelper, appDataPath }: Pick<FennowMaxExt, 'fileHelper' | 'appDataPath'>,
  path: string,
): Promise<number> {
  return (await fileHelper.statFile(path.replace(`${appDataPath}/`, '')))?.size ?? 0;
}
