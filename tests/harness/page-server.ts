import { execFile } from 'node:child_process';
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer as createHttpServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sirv from 'sirv';
import { createServer } from 'vite';
import type { TestProject } from 'vitest/node';

declare module 'vitest' {
  interface ProvidedContext {
    /** The app as it is built, which opens in a third of the time, and beside it the development pages. */
    pageUrl: string;
    /** The app in its sources, for tests that need a module of its own. */
    sourceUrl: string;
  }
}

/**
 * Builds the app in a separate process, as this one serves the modules of all tests. What can't be built is missing on the
 * pages.
 */
function buildApp(folder: string): Promise<void> {
  return new Promise((resolve) => {
    execFile(process.execPath, ['scripts/build.mjs', folder], (error, _, errors) => {
      if (error) console.error(errors || error.message);
      resolve();
    });
  });
}

/** Serves the app to all app tests of one run. */
export default async function startPage(project: TestProject): Promise<() => Promise<void>> {
  const folder = await mkdtemp(join(tmpdir(), 'built-app-'));
  const built = buildApp(folder).then(() => sirv(folder));
  const sources = await createServer({
    server: { port: 0, hmr: false, watch: null },
    logLevel: 'error',
    // Another cache than that of `npm start`, which may be running.
    cacheDir: 'node_modules/.vite/app-tests',
    // Otherwise a library that is found late would make all others be bundled again while pages are using them.
    optimizeDeps: { noDiscovery: true },
  });
  await sources.listen();
  const app = createHttpServer(async (request, response) => {
    const serveBuilt = await built;
    serveBuilt(request, response, () => sources.middlewares(request, response));
  });
  await new Promise<void>((resolve) => app.listen(0, '127.0.0.1', resolve));
  project.provide('pageUrl', `http://127.0.0.1:${(app.address() as AddressInfo).port}/`);
  project.provide('sourceUrl', sources.resolvedUrls!.local[0]!);
  return async () => {
    app.close();
    await sources.close();
    await built;
    await rm(folder, { recursive: true, force: true });
  };
}
