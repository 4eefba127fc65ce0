/*
 * Builds the app, opens it in a browser and adds up the compressed size of what the first page
 * loads. A watcher placed in the page before its own scripts notes when the first button appears,
 * and the page's resource timings are then split at that moment. The names found are looked up in
 * `dist`, so the sizes come from the built files and not from the transfer.
 */
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { gzipSync } from 'node:zlib';
import { openBuiltApp } from '../scripts/built-app';
import type { SizeBench } from './measure';

declare global {
  /** When the first page showed. */
  var shownAt: number | undefined;
}

/**
 * Runs inside the page, so it can't use anything from the scope of this module. The same holds for
 * `listFiles`.
 */
function watchFirstPage(): void {
  new MutationObserver((_, observer) => {
    if (!document.querySelector('#app button')) return;
    observer.disconnect();
    globalThis.shownAt = performance.now();
  }).observe(document, { childList: true, subtree: true });
}

/** Fonts are asked for when the page is drawn. */
async function listFiles() {
  // A frame has to begin before `fonts.ready` is read, as the fonts are only requested by then.
  await new Promise(requestAnimationFrame);
  await document.fonts.ready;
  const files = performance.getEntriesByType('resource');
  return files.map(({ name, startTime }) => ({ url: name, isEarly: startTime <= shownAt! }));
}

export const bench: SizeBench = {
  title: 'scripts, styles and fonts that the first page needs, gzip',
  // A single font takes 48 kB of this.
  limit: 205,
  async weigh() {
    execFileSync('node', ['scripts/build.mjs']);
    const { page, close } = await openBuiltApp((opened) => opened.addInitScript(watchFirstPage));
    try {
      await page.waitForFunction(() => globalThis.shownAt);
      const { origin } = new URL(page.url());
      // Scripts and styles count if they were requested before the button showed, fonts even if
      // they came later. Other origins are left out, as they have no file in `dist`.
      const names = (await page.evaluate(listFiles))
        .filter(({ url, isEarly }) => (isEarly ? /\.(js|css|woff2)$/ : /\.woff2$/).test(url))
        .filter(({ url }) => url.startsWith(origin))
        .map(({ url }) => new URL(url).pathname);
      // Names become keys, so a file that was requested twice counts once.
      return Object.fromEntries(names.map((name) => [name, gzipSync(readFileSync(`dist${name}`)).length]));
    } finally {
      await close();
    }
  },
};
