/*
 * Tests the page's storage, cookies, kept notes, saved parameters and units in a browser. A crash
 * is imitated by changing localStorage and calling keepNotes again, which restores lost notes from
 * the browser's database. The tests share that database and never empty it, so notes of an earlier
 * test can come back in a later one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import '../refused-storage';
import { keepNotes } from './kept-notes';
import { getCacheUnit, getUnitData } from './length-units';
import { PrefixedStorage, storage } from './prefixed-storage';
import { ProcessParamUtil } from './process-param-util';

beforeEach(() => localStorage.clear());
afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

test('keeps JSON values under prefixed keys in upper case', () => {
  const store = new PrefixedStorage({ prefixKey: 'app_' });
  store.set('theme', { dark: true });
  expect(localStorage.getItem('APP_THEME')).toBe('{"dark":true}');
  expect(store.get('theme')).toEqual({ dark: true });
  // This text is not JSON, so parsing fails and get returns the fallback.
  localStorage.setItem('APP_THEME', 'abc');
  expect(store.get('theme', 'light')).toBe('light');
  expect(store.get('missing')).toBe(null);
});

test('after a crash the last notes come back from the phone, but no older ones', async () => {
  await keepNotes();
  storage().set('alarm', 'on');
  // The state that the disk would still hold if the app were killed before the second note was
  // written.
  const written = { ...localStorage };
  storage().set('alarm', 'off');
  // `set` does not wait for the database, so the restart is repeated until the second note is
  // there. Each attempt first puts the old state back, or a former attempt could affect the
  // result.
  await vi.waitFor(async () => {
    localStorage.clear();
    Object.assign(localStorage, written);
    await keepNotes();
    expect(storage().get('alarm')).toBe('off');
  });

  localStorage.setItem('ALARM', '"newer"');
  // A count above those of the kept notes marks the page's storage as newer, so the kept "off"
  // must not replace the text.
  localStorage.setItem('NOTECOUNT', '1000');
  await keepNotes();
  expect(storage().get('alarm')).toBe('newer');
});

test('a note that the full storage has refused comes back after a restart, not the note before it', async () => {
  await keepNotes();
  storage().set('printing', 'no');
  // Fills the storage, as the page's own writes never fail.
  for (let size = 2 ** 23; size >= 1; size /= 2) {
    try {
      // Sizes halve from 8,388,608 characters down to 1. One that doesn't fit throws and is
      // skipped, and the smaller ones fill the remaining gap.
      localStorage[`filler${size}`] = 'x'.repeat(size);
    } catch {}
  }
  const task = 'a print that has begun now';
  storage().set('printing', task);
  expect(storage().get('printing')).toBe(task);
  // The older note is dropped only after the database has taken the new one, so this also waits
  // for that write.
  await vi.waitFor(() => expect(localStorage.PRINTING).toBeUndefined());
  const { NOTECOUNT } = localStorage;
  localStorage.clear();
  // Leaves the count without the note. Even if that count is up to date, the missing key is enough
  // for keepNotes to restore the note.
  Object.assign(localStorage, { NOTECOUNT });
  await keepNotes();
  expect(storage().get('printing')).toBe(task);
});

test('a note that was removed stays away', async () => {
  await keepNotes();
  storage().set('owed', ['an alarm']);
  storage().remove('owed');
  // When this note is in the database, all earlier ones are, too.
  storage().set('later', 1);
  await vi.waitFor(async () => {
    // With the key gone, only the database can bring the value back, which proves that the write
    // has arrived.
    localStorage.removeItem('LATER');
    await keepNotes();
    expect(storage().get('later')).toBe(1);
  });
  expect(storage().get('owed', [])).toEqual([]);
});

test('reads a cookie back whole until it is removed', () => {
  // The value has its own "=": getCookie cuts off just the leading "LANG=", while splitting at
  // each "=" would lose the "b".
  storage().setCookie('lang', 'a=b');
  expect(document.cookie).toContain('LANG=a=b');
  expect(storage().getCookie('lang')).toBe('a=b');
  storage().removeCookie('lang');
  expect(storage().getCookie('lang')).toBe('');
  storage().setCookie('a', 1);
  storage().clearCookie();
  expect(document.cookie).toBe('');
});

test('takes the saved parameters from the phone, and from the page where the phone has none', async () => {
  const local = [{ id: 'local' }];
  ProcessParamUtil.setLocalProcessParam(local);
  expect(await ProcessParamUtil.getProcessParam()).toEqual(local);

  const files = {
    content: {} as unknown,
    async readProcessParam() {
      // Reads `this`, so the detached call at the end of this test works only because
      // ProcessParamUtil binds the operation to its file service.
      return this.content;
    },
    replaceJSON: async (_path: string, data: unknown) => {
      files.content = data;
    },
  };
  vi.stubGlobal('QoApi', { fileHelper: files });
  // The phone's content is still a record, not a list, so the page's copy is used.
  expect(await ProcessParamUtil.getProcessParam()).toEqual(local);
  await ProcessParamUtil.setProcessParam([{ id: 'saved' }]);
  expect(await ProcessParamUtil.getProcessParam()).toEqual([{ id: 'saved' }]);
  const { readProcessParam } = ProcessParamUtil;
  expect(await readProcessParam!(ProcessParamUtil.FILE_NAME)).toEqual([{ id: 'saved' }]);

  // The first text is valid JSON but no list, the second breaks off and can't be parsed. Both must
  // give an empty list.
  for (const damaged of ['{}', '[{"id":']) {
    localStorage.setItem(ProcessParamUtil.LOCAL_KEY, damaged);
    expect(ProcessParamUtil.getLocalProcessParam()).toEqual([]);
  }
});

test('names an exported file by the local time', () => {
  // Months count from 0, so 2 is March. The date is built from local parts, so the expected name
  // holds in any time zone.
  vi.useFakeTimers({ now: new Date(2026, 2, 5, 7, 8, 9) });
  expect(ProcessParamUtil.savePath).toBe('2026-03-05-07-08-09.json');
});

test('knows millimetres and inches', () => {
  expect(getCacheUnit()).toBe('mm');
  localStorage.setItem('SETTING_UNIT', '');
  expect(getCacheUnit()).toBe('mm');
  expect(getUnitData('in')).toMatchObject({ step: 0.04, fractionDigits: 3 });
  expect(getUnitData('cm')).toBeUndefined();
});
