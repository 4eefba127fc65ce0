/*
 * Drives the shared `localization` object and `loadLanguagePack` while spies replace the file
 * service and the native calls, so that each test decides which files exist and which writes fail.
 * The packs are served by path: a manifest lists the languages, and a folder such as `/de/`
 * selects the texts. `localization` and `localStorage` keep their state from one test to the next,
 * so the tests that call `setup` set `LANG_KEY` first.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { QoApi } from '@/main/services/facade';
import { loadLanguagePack } from './language-packs';
import { localization } from './localization';

afterEach(() => vi.restoreAllMocks());

test('of two quick changes of language the last one wins', async () => {
  // German is asked for first but arrives 50 ms later. By then `changes` is one higher than the
  // number that its call of `updateLocal` has kept, so that call returns without storing anything.
  const waits: Record<string, number> = { de: 50, fr: 0 };
  vi.spyOn(localization, 'getLocalMessages').mockImplementation(async (lang) => {
    await new Promise((resolve) => setTimeout(resolve, waits[lang]));
    return {};
  });
  vi.spyOn(localization, 'updateLanguageToNative').mockResolvedValue();
  await Promise.all(['de', 'fr'].map((lang) => localization.updateLocal(lang)));
  expect([localStorage.LANG_KEY, document.documentElement.lang]).toEqual(['fr', 'fr']);
});

test('texts that link to each other across two languages are shown as they stand', async () => {
  // `help` leads to the English `guide`, whose link leads back to the German `help`, so both are
  // shown with their links unresolved. `fine` links to `more`, which only English has and which
  // ends there, so that link is replaced.
  const packs = {
    de: { help: 'siehe @:guide', fine: 'oder @:more' },
    en: { help: 'Help', guide: 'see @:help', more: 'more' },
  };
  vi.spyOn(QoApi.fileHelper, 'readString').mockImplementation(async (path) => {
    if (path.endsWith('manifest.json')) return JSON.stringify({ supportLangs: packs });
    return JSON.stringify(packs[path.includes('/de/') ? 'de' : 'en']);
  });
  // `setup` doesn't wait for this write, and its failure is only logged, so the texts on the page
  // must not depend on it.
  vi.spyOn(localization, 'writeJsonToNative').mockRejectedValue('full');
  localStorage.LANG_KEY = 'de';
  await localization.setup();
  expect(['help', 'guide', 'fine'].map((key) => localization.text(key))).toEqual([
    'siehe @:guide',
    'see @:help',
    'oder more',
  ]);
});

test('the native screens get the English texts if there are none in the phone’s language', async () => {
  vi.spyOn(QoApi.fileHelper, 'readString').mockImplementation(async (path) => {
    if (path.endsWith('manifest.json')) return '{"supportLangs":{"en":{}}}';
    if (path.includes('/en/')) return '{"stop":"Stop"}';
    throw new Error('missing');
  });
  vi.spyOn(QoApi.fileHelper, 'exists').mockResolvedValue(false);
  const write = vi.spyOn(localization, 'writeJsonToNative').mockResolvedValue();
  const tell = vi.spyOn(QoApi.openNative, 'updateLanguageType').mockResolvedValue(undefined);
  localStorage.LANG_KEY = 'nl';
  await localization.setup();
  expect(write).toHaveBeenCalledWith({ stop: 'Stop' }, localization.nativeLanguagePath);
  // `setup` returns before the native side is told, which happens only after the write has
  // finished. A direct check could come too early.
  await vi.waitFor(() => expect(tell).toHaveBeenCalledWith('en'));
});

test('on a full phone the native screens keep the texts that they have', async () => {
  const { fileHelper } = QoApi;
  const path = fileHelper.getPath(localization.nativeLanguagePath);
  const files: Record<string, unknown> = { [path]: 'old' };
  vi.spyOn(fileHelper, 'writeDataToNative').mockImplementation(async (target) => {
    // The failed write leaves half a file behind. The final check thus shows both that the old
    // file was never the target and that the new one was removed.
    files[target] = 'half';
    throw new Error('full');
  });
  vi.spyOn(fileHelper, 'removeSync').mockImplementation(async (target) => delete files[target]);
  // As the old file still exists, `writeJsonToNative` passes the error on at once instead of
  // trying again.
  vi.spyOn(fileHelper, 'exists').mockImplementation(async (target) => target in files);
  const writing = localization.writeJsonToNative({ stop: 'Stop' }, localization.nativeLanguagePath);
  await expect(writing).rejects.toThrow('full');
  expect(files).toEqual({ [path]: 'old' });
});

test.each([2, 3])('the native screens keep their texts when %i web views write at once', async (views) => {
  const { fileHelper } = QoApi;
  const path = fileHelper.getPath(localization.nativeLanguagePath);
  const files = new Map([[path, 'old']]);
  vi.spyOn(fileHelper, 'writeDataToNative').mockImplementation(async (target, text) => {
    files.set(target, String(text));
    return { result: true, filePath: target };
  });
  // Meanwhile another web view has renamed the file that both have written.
  const removing = vi.spyOn(fileHelper, 'removeSync').mockResolvedValue(true);
  // Two views queue one such loss, three views queue two. `writeJsonToNative` makes up to three
  // tries, and repeats only while the target file is missing, which `clear` brings about.
  for (let other = 1; other < views; other++) removing.mockImplementationOnce(async () => files.clear());
  vi.spyOn(fileHelper, 'exists').mockImplementation(async (file) => files.has(file));
  vi.spyOn(fileHelper, 'rename').mockImplementation(async (from, to) => {
    if (!files.has(from)) throw new Error('no such file');
    files.set(to, files.get(from)!);
  });
  await localization.writeJsonToNative({ stop: 'Stop' }, localization.nativeLanguagePath);
  expect(files.get(path)).toBe('{"stop":"Stop"}');
});

test('a file that a language lacks does not keep the pages closed when the file service never answers', async () => {
  vi.useFakeTimers();
  // `restoreAllMocks` doesn't bring back the real timers, and this also runs if the test fails.
  onTestFinished(() => void vi.useRealTimers());
  const { fileHelper } = QoApi;
  vi.spyOn(fileHelper, 'read2String').mockReturnValue(new Promise(() => undefined));
  vi.spyOn(fileHelper, 'read2Str').mockImplementation(async (path) => {
    if (path.endsWith('customizable.json')) throw new Error('missing');
    return '{"stop":"Stopp"}';
  });
  const texts = loadLanguagePack('de');
  await vi.advanceTimersByTimeAsync(10_000);
  // If the pack is still loading, the race yields the string, so the test fails with a clear
  // difference instead of hanging.
  expect(await Promise.race([texts, 'nothing yet'])).toEqual({ stop: 'Stopp' });
});
