import { filmPrintsOf } from '@/ext-framework/contract/prepared-files';
import { copyFile, lastPart, listFolder } from './folders';
import { filesOf } from './phone';

type Owner = Parameters<typeof listFolder>[0] & { readonly basePath: string; readonly id: string };

let drawings = 0;

/**
 * Has the phone's kit draw into a folder of its own, and brings to the target what is there then, unless it has failed.
 * A kit that takes too long is given up but draws on, and would replace the pictures of the next design.
 */
export async function drawApart<T>(
  ext: Owner,
  target: string,
  draw: (folder: string) => Promise<T>,
): Promise<T> {
  const all = `${ext.basePath}/${filmPrintsOf(ext.id)}/drawn`;
  const folder = `${all}/${Date.now()}_${++drawings}`;
  try {
    const answer = await draw(folder);
    const paths = answer === undefined ? [] : await listFolder(ext, folder);
    for (const path of paths) await copyFile(ext, path, `${target}/${lastPart(path)}`);
    return answer;
  } finally {
    // Also what the kit has drawn too late.
    await filesOf(ext)
      .removeSync(all)
      .catch(() => undefined);
  }
}
