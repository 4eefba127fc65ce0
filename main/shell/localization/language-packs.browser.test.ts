/*
 * Tests the loading and updating of language packs against a simulated phone, whose files are a
 * plain record from path to text. Before each test the file helper's methods are replaced by
 * functions that work on this record. Downloading and unpacking only report success, so a test
 * that updates puts the new files under NEXT itself. `localization` is one object shared by all
 * tests, and textOf sets it up again before it looks up a text.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { setAppDataPath } from '@/main/bridge/app-home';
import { QoApi } from '@/main/services/facade';
import { LANGUAGE_FOLDER } from './language-packs';
import { localization } from './localization';
import { PackUpdater } from './pack-updater';

const PACKS = `/App/${LANGUAGE_FOLDER}`;
/**
 * Where an update to 2.0.0 gathers its files before they replace those in PACKS.
 */
const NEXT = '/App/kTranslator-temp/2.0.0';

/** The phone's files by their paths. There is no room for more. */
let files: Record<string, string>;

/**
 * The added slash keeps a folder from matching a neighbour whose name merely begins the same way,
 * such as `en` and `en-GB`.
 */
const isBelow = (folder: string) => (path: string) => path.startsWith(`${folder}/`);
const read = async (path: string) => files[path] ?? Promise.reject(new Error(`no ${path}`));

beforeEach(() => {
  localStorage.clear();
  vi.spyOn(console, 'error').mockReturnValue();
  setAppDataPath('/App');
  // German has a null entry and no files. The null for `menu` in the customizable file would wipe
  // out the whole menu if it were merged.
  files = {
    [`${PACKS}/manifest.json`]: '{"version":"1.0.0","supportLangs":{"en":{"name":"English"},"de":null}}',
    [`${PACKS}/en/language.json`]: '{"menu":{"open":"Open","close":"Close"},"bye":"Bye"}',
    [`${PACKS}/en/customizable.json`]: '{"menu":null}',
  };
  const { fileHelper } = QoApi;
  vi.spyOn(fileHelper, 'read2String').mockImplementation(read);
  // The record holds no folders, so a folder exists as long as some file lies below it.
  const isThere = async (path: string) => path in files || Object.keys(files).some(isBelow(path));
  vi.spyOn(fileHelper, 'isExists').mockImplementation(isThere);
  vi.spyOn(fileHelper, 'exists').mockImplementation(isThere);
  // Gives only the first part of each path below the folder. For PACKS that is `manifest.json` and
  // `en`, which the Set reduces to one entry although it has two files.
  vi.spyOn(fileHelper, 'readdirSync').mockImplementation(async (folder) => [
    ...new Set(
      Object.keys(files)
        .filter(isBelow(folder))
        .map((path) => path.slice(folder.length + 1).split('/')[0]!),
    ),
  ]);
  vi.spyOn(fileHelper, 'removeSync').mockImplementation(async (path) => delete files[path]);
  // Moves a single file or everything below a folder. The list of paths is complete before the
  // loop starts, so adding and deleting entries doesn't disturb it.
  vi.spyOn(fileHelper, 'rename').mockImplementation(async (from, to) => {
    for (const path of Object.keys(files).filter((path) => path === from || isBelow(from)(path))) {
      files[to + path.slice(from.length)] = files[path]!;
      delete files[path];
    }
  });
  vi.spyOn(fileHelper, 'writeData').mockImplementation(async (path, text) => {
    files[path] = String(text);
  });
  vi.spyOn(fileHelper, 'downloadFile').mockResolvedValue('');
  vi.spyOn(fileHelper, 'unzipFile').mockResolvedValue(true);
  // Leaves the record alone, so files that a test has put under NEXT survive a clean-up by the
  // update.
  vi.spyOn(fileHelper, 'delete').mockResolvedValue(true);
  vi.spyOn(localization, 'updateLanguageToNative').mockResolvedValue();
  vi.spyOn(QoApi.app, 'getAppBuildVersion').mockResolvedValue('1');
});
afterEach(() => vi.restoreAllMocks());

const textOf = async (key: string) => {
  // Without a new setup, a test that changes the files between two lookups would still see the
  // earlier texts.
  await localization.setup();
  return localization.text(key);
};

test('an empty entry in a language pack removes no text', async () => {
  expect(await textOf('menu.open')).toBe('Open');
  // German stays in the list despite its null entry, as loadSupportedLanguages then uses the code
  // as the label.
  expect(localization.supportLangs.map(({ lang }) => lang)).toEqual(['en', 'de']);
});

test('damaged English texts are those of the native screens', async () => {
  // Cut off in the middle, so it can't be parsed, and loadLanguagePack turns to ENGLISH_COPY, as
  // it does for English only.
  files[`${PACKS}/en/language.json`] = '{"menu":{"op';
  files['/App/language/language_en.json'] = '{"menu":{"open":"Open it"}}';
  expect(await textOf('menu.open')).toBe('Open it');
});

// The version becomes part of a path, as in NEXT. `../main/lang` would lead from
// `/App/kTranslator-temp` to `/App/main/lang`, which holds the installed packs, so the update must
// end before it deletes anything.
test.each(['', '../main/lang'])('the version "%s" leads to no other folder', async (version) => {
  const latest = { version, fileUrl: 'packs.zip' };
  expect(await Object.assign(new PackUpdater(), { latestVersionInfo: latest }).update()).toBe(false);
  expect(QoApi.fileHelper.delete).not.toHaveBeenCalled();
});

test('a newer language pack is offered, also if its version begins with a "v"', async () => {
  files[`${PACKS}/manifest.json`] = '{"version":"v1.9.0"}';
  vi.spyOn(QoApi.app, 'getAppVersion').mockResolvedValue('3.1');
  const latest = { version: 'v2.0.0', fileUrl: 'packs.zip' };
  // The reply is keyed by app version, so its key has to match the '3.1' of getAppVersion.
  vi.spyOn(globalThis, 'fetch').mockResolvedValue(Response.json({ '3.1': latest }));
  expect(await localization.getCurrentLangVersion()).toEqual({ version: 'v1.9.0', appVersion: '3.1' });
  await localization.checkShouldUpdate();
  expect(localization.latestVersionInfo).toEqual(latest);
});

test.each(['manifest.json', 'en/language.json'])(
  'the same packs are offered once more when the phone has kept half of %s',
  async (file) => {
    // Twenty characters end inside the JSON of either file, so parsing fails. The offered version
    // equals the installed one, so only the damage can be the reason for the offer.
    files[`${PACKS}/${file}`] = files[`${PACKS}/${file}`]!.slice(0, 20);
    vi.spyOn(QoApi.app, 'getAppVersion').mockResolvedValue('3.1');
    const latest = { version: '1.0.0', fileUrl: 'packs.zip' };
    vi.spyOn(globalThis, 'fetch').mockResolvedValue(Response.json({ '3.1': latest }));
    expect(await localization.checkShouldUpdate()).toEqual(latest);
  },
);

test('packs are not offered again for languages without a file, which a phone answers with an empty text', async () => {
  // German is listed but has no file. Parsing the empty text throws a SyntaxError just as half a
  // file does, and only the `exists` check in isHalf tells the two apart.
  vi.mocked(QoApi.fileHelper.read2String).mockImplementation(async (path) => files[path] ?? '');
  vi.spyOn(QoApi.app, 'getAppVersion').mockResolvedValue('3.1');
  const latest = { version: '1.0.0', fileUrl: 'packs.zip' };
  vi.spyOn(globalThis, 'fetch').mockResolvedValue(Response.json({ '3.1': latest }));
  expect(await localization.checkShouldUpdate()).toBeUndefined();
});

test.each([
  ['1.2.9', '1.2.10', true],
  ['1.2.10', '1.3.0', false],
  ['v1.2.9', '1.2.9', false],
])('packs are ordered by the numbers of their versions: after %s comes %s: %s', (current, next, isNewer) => {
  expect(localization.compareVersions(current, next)).toBe(isNewer);
});

test('after an interrupted update only the missing rest is fetched again', async () => {
  const latest = { version: '2.0.0', fileUrl: 'packs.zip' };
  // What the interrupted update left behind: the manifest and the French texts are whole, the
  // English ones are cut off.
  Object.assign(files, {
    [`${NEXT}/manifest.json`]: '{"version":"2.0.0","supportLangs":{"en":{"name":"English"}}}',
    [`${NEXT}/en/language.json`]: '{"bye":"Good',
    [`${NEXT}/fr/language.json`]: '{"bye":"Salut"}',
  });
  const update = () => Object.assign(new PackUpdater(), { latestVersionInfo: latest }).update();
  expect(await update()).toBe(false);
  // The old manifest has to outlive the failed attempt, otherwise the phone would claim version
  // 2.0.0 with the texts of 1.0.0.
  expect(JSON.parse(files[`${PACKS}/manifest.json`]!).version).toBe('1.0.0');
  expect(await textOf('bye')).toBe('Bye');

  // Stands for the result of the second download, as the replaced unzipFile writes nothing.
  files[`${NEXT}/en/language.json`] = '{"bye":"Good-bye"}';
  expect(await update()).toBe(true);
  expect(JSON.parse(files[`${PACKS}/manifest.json`]!).version).toBe('2.0.0');
  // French is taken over too, although the new manifest lists only English.
  expect(files).toMatchObject({ [`${PACKS}/fr/language.json`]: '{"bye":"Salut"}' });
  expect(await textOf('bye')).toBe('Good-bye');
  // The new pack was made for another version of the app and lacks this text, so the old one stays.
  expect(await textOf('menu.open')).toBe('Open');
});

test('newer packs replace a text also where their records are nested otherwise', async () => {
  // Here the path is written into the key, while the new pack nests its records. Merging only
  // top-level keys would keep both `menu.open` and `menu`, and the old text could win.
  files[`${PACKS}/en/language.json`] = '{"menu.open":"Open","menu.close":"Close"}';
  files[`${NEXT}/en/language.json`] = '{"menu":{"open":"Open it"}}';
  const latestVersionInfo = { version: '2.0.0', fileUrl: 'packs.zip' };
  expect(await Object.assign(new PackUpdater(), { latestVersionInfo }).update()).toBe(true);
  expect(await textOf('menu.open')).toBe('Open it');
  expect(localization.text('menu.close')).toBe('Close');
});

test('two updates at once are one', async () => {
  const latestVersionInfo = { version: '2.0.0', fileUrl: 'packs.zip' };
  files[`${NEXT}/manifest.json`] = '{"version":"2.0.0","supportLangs":{"en":{"name":"English"}}}';
  const packs = Object.assign(new PackUpdater(), { latestVersionInfo });
  // The second call joins the running update, so both get true from a single download.
  expect(await Promise.all([packs.update(), packs.update()])).toEqual([true, true]);
  expect(QoApi.fileHelper.downloadFile).toHaveBeenCalledOnce();
});

test('a network that never answers does not hold up the next update', async () => {
  vi.spyOn(QoApi.app, 'getAppVersion').mockResolvedValue('3.1');
  // The time limit has run out from the start. The replaced fetch settles only if it is given this
  // signal, so a request without a time limit would leave the test hanging.
  vi.spyOn(AbortSignal, 'timeout').mockReturnValue(AbortSignal.abort());
  vi.spyOn(globalThis, 'fetch').mockImplementation(
    (_, request) => new Promise((_, reject) => request?.signal?.aborted && reject(request.signal.reason)),
  );
  expect(await new PackUpdater().update()).toBe(false);
});

test('the end of the app between an old file and the new one costs no language', async () => {
  for (const path of [`${PACKS}/manifest.json`, `${PACKS}/en/language.json`]) {
    // Leaves each file only under its `.next` name. The first read in readJson therefore fails,
    // and hasWhole has to restore the file before the second one can succeed.
    files[`${path}.next`] = files[path]!;
    delete files[path];
  }
  expect(await textOf('bye')).toBe('Bye');
  expect(localization.supportLangs.map(({ lang }) => lang)).toEqual(['en', 'de']);
});

const { fileHelper } = QoApi;
// The obstacles are functions because this table is built before any test runs, while the mocks
// they change are only set in beforeEach.
test.each<[string, () => unknown]>([
  [
    'one lost answer of the phone does not keep the pages closed',
    () => vi.mocked(fileHelper.read2String).mockReturnValueOnce(new Promise(() => undefined)),
  ],
  [
    'a file service that never answers does not keep the pages closed',
    () => {
      // No repeated request helps here, as every call stays open. The texts can only come through
      // read2Str, which readJson tries once PATIENCE_MS is over.
      vi.mocked(fileHelper.read2String).mockReturnValue(new Promise(() => undefined));
      vi.spyOn(fileHelper, 'read2Str').mockImplementation(read);
    },
  ],
  [
    'a phone that is slow to answer costs no text',
    () => {
      // Answers after 4000 ms, when the 3000 ms of PATIENCE_MS have passed, so readJson must keep
      // waiting for its first request instead of dropping it.
      vi.mocked(fileHelper.read2String).mockImplementation((path) => sleep(4000).then(() => read(path)));
      vi.mocked(fileHelper.exists).mockRejectedValue(new Error('no answer'));
    },
  ],
])('%s', async (_, hinder) => {
  // Has to come before the obstacle and the lookup, so that the timers they start are simulated
  // ones.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  hinder();
  const text = textOf('bye');
  await vi.advanceTimersByTimeAsync(10_000);
  // If the text is still pending, the plain string wins the race, and the test fails at once
  // instead of waiting for its own time limit.
  expect(await Promise.race([text, 'nothing yet'])).toBe('Bye');
});
