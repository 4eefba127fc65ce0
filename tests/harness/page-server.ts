import { createServer } from 'vite';
import type { TestProject } from 'vitest/node';

declare module 'vitest' {
  interface ProvidedContext {
    pageUrl: string;
  }
}

/** Serves the app's page to all app tests of one run. */
export default async function startPage(project: TestProject): Promise<() => Promise<void>> {
  const server = await createServer({
    server: { port: 0, hmr: false, watch: null },
    logLevel: 'error',
    // A running `npm start` keeps its own.
    cacheDir: 'node_modules/.vite/app-tests',
    // A library found late would be bundled anew with all others, under the feet of the pages that are open.
    optimizeDeps: { noDiscovery: true },
  });
  await server.listen();
  project.provide('pageUrl', server.resolvedUrls!.local[0]!);
  return () => server.close();
}
