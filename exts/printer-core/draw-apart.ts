import { filmPrintsOf } from '@/ext-framework/contract/prepared-files';
import { copyFolder, lastPart, listFolder } from './folders';
import { filesOf } from './phone';

type Owner = Parameters<typeof listFolder>[0] & { readonly basePath: string; readonly id: string };

let drawings = 0;

/** Copying the slices of a large design takes long, so it is done only when the phone can't move them. */
async function move(ext: Owner, source: string, target: string): Promise<void> {
  const files = filesOf(ext);
  await files.removeSync(target).catch(() => undefined);
  // The answer may get lost, so the files themselves are checked.
  await files.rename(source, target).catch(() => undefined);
  const isMoved = (await files.exists(target)) && !(await files.exists(source));
  if (!isMoved) await copyFolder(ext, source, target);
}

/**
 * Has the phone's kit draw into a folder of its own, and moves the result to the target unless the kit has failed. A kit
 * that takes too long, or whose page has ended, is given up but draws on: in the target it would replace the pictures of the
 * next design. Files of the target that are named in `kept` aren't replaced.
 */
export async function drawApart<T>(
  ext: Owner,
  target: string,
  draw: (folder: string) => Promise<T>,
  kept: readonly string[] = [],
): Promise<T> {
  const all = `${ext.basePath}/${filmPrintsOf(ext.id)}/drawn`;
  const folder = `${all}/${Date.now()}_${++drawings}`;
  // Also removes what the kit has drawn too late, or for a page that has ended: a full phone needs the space.
  const clear = () =>
    filesOf(ext)
      .removeSync(all)
      .catch(() => undefined);
  await clear();
  try {
    const answer = await draw(folder);
    const paths = answer === undefined ? [] : await listFolder(ext, folder);
    for (const path of paths) {
      const name = lastPart(path);
      if (!kept.includes(name)) await move(ext, path, `${target}/${name}`);
    }
    return answer;
  } finally {
    await clear();
  }
}
