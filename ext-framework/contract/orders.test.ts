/*
 * Searches the source text of four top-level folders for calls that withdraw orders, and fails
 * with the paths of modules outside `owners`.
 */
import { readdir, readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';

/** The modules that may start and stop the jobs and frames of a machine. */
const owners =
  /^(ext-framework\/processing\/(delivery|process-manager)|exts\/[^/]+\/process)\/|^exts\/FennowMax\/job\/fennow-job\.ts$/;

test('only the code that owns a job withdraws its orders: no other code that stops a machine has to', async () => {
  const root = new URL('../../', import.meta.url);
  const found: string[] = [];
  for (const folder of ['common', 'ext-framework', 'exts', 'main']) {
    for (const name of await readdir(new URL(folder, root), { recursive: true })) {
      // Windows separates the names by backslashes, which neither `owners` nor the `/fake-`
      // pattern would match.
      const path = `${folder}/${name.replaceAll('\\', '/')}`;
      if (!/\.(ts|vue)$/.test(path) || /\.test\.ts$|\/fake-/.test(path) || owners.test(path)) continue;
      // Also finds `this.orders.withdraw(`, but not `withdrawUnsent(`, which spares what the
      // machine has.
      if (/orders\.withdraw\(/.test(await readFile(new URL(path, root), 'utf8'))) found.push(path);
    }
  }
  expect(found).toEqual([]);
});
