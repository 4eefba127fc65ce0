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
  });
  await server.listen();
  project.provide('pageUrl', server.resolvedUrls!.local[0]!);
  return () => server.close();
}
