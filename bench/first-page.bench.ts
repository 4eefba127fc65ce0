import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { gzipSync } from 'node:zlib';
import { openBuiltApp } from '../scripts/built-app';
import type { SizeBench } from './measure';

declare global {
  /** Scripts and styles that were asked for before the first page showed. */
  var neededFiles: string[] | undefined;
}

function watchFirstPage(): void {
  new MutationObserver((_, observer) => {
    if (!document.querySelector('#app button')) return;
    observer.disconnect();
    const files = performance.getEntriesByType('resource').map(({ name }) => new URL(name));
    globalThis.neededFiles = files
      .filter(({ origin, pathname }) => origin === location.origin && /\.(js|css)$/.test(pathname))
      .map(({ pathname }) => pathname);
  }).observe(document, { childList: true, subtree: true });
}

export const bench: SizeBench = {
  title: 'script and style that the first page needs, gzip',
  limit: 150,
  async weigh() {
    execFileSync('node', ['scripts/build.mjs']);
    const { page, close } = await openBuiltApp((opened) => opened.addInitScript(watchFirstPage));
    try {
      const files = await page.waitForFunction(() => globalThis.neededFiles);
      const names = (await files.jsonValue()) as string[];
      return Object.fromEntries(names.map((name) => [name, gzipSync(readFileSync(`dist${name}`)).length]));
    } finally {
      await close();
    }
  },
};
