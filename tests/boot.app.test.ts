/*
 * Loads the app's page in a browser beside a simulated phone and checks what the two do for each
 * other: files, the log, calls into the page and recovery after failures. Code passed to
 * page.evaluate runs in the browser, while onDisk looks at the phone's files from the test's side.
 * One phone and one page serve the whole file, so the tests build on each other: init scripts,
 * reloads and collected errors carry over to the tests below.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { callPage } from '@/sim/phone/call';
import { openPage } from './harness/page';
import { startPhone } from './harness/phone';

const phone = await startPhone();
const { page, errors } = await openPage(phone.address);
/**
 * Needs both the global API and a rendered child of #app. Each call starts a new wait, so it also
 * works after a reload.
 */
const isBooted = () => page.waitForFunction(() => globalThis.QoApi && document.querySelector('#app > *'));
/**
 * Nothing is put between root and path, so the path has to start with a slash.
 */
const onDisk = (path: string) => readFileSync(`${phone.files.root}${path}`, 'utf8');

test('the page starts beside a phone', async () => {
  await isBooted();
  expect(errors).toEqual([]);
});

test('a file that the page writes lies on the phone and reads back', async () => {
  // Unescaped in a URL, the # would cut the name off and the other signs could change their
  // meaning. The slash puts the file into a folder.
  const name = 'task/ü #1&2+3.txt';
  const read = await page.evaluate(async (path) => {
    const { fileHelper } = QoApi;
    await fileHelper.write(path, 'G0 X1');
    // The file is written by a path relative to the app's data folder but read by the full one.
    return fileHelper.read2Str(`${fileHelper.appDataDir}/${path}`);
  }, name);
  expect(read).toBe('G0 X1');
  expect(onDisk(`/AppData/${name}`)).toBe('G0 X1');
});

test("the day's log grows", async () => {
  const path = await page.evaluate(async () => {
    await QoApi.logger.start('test');
    QoApi.logger.emit('info', 'a line of this test');
    await QoApi.logger.flush();
    return QoApi.logger.getDiskLoggerFilePath();
  });
  expect(path).toMatch(/dm_log\/\d{4}-\d\d-\d\d-web\.log$/);
  // [\s\S]* also runs across line breaks, so the line may stand anywhere below the restart mark.
  expect(onDisk(path)).toMatch(/-----restart-----[\s\S]*a line of this test/);
});

test('the phone calls the page', async () => {
  await page.evaluate(() => {
    // The handler returns its own arguments, which shows that URL and payload arrive unchanged.
    // The next reload drops it.
    globalThis.__orvelBridgeDispatch = async (url, payload) =>
      JSON.stringify({ code: 'SUCCESS', data: [url, payload] });
  });
  const answer = await callPage('pm/state', { a: 1 }, { address: phone.address });
  expect(answer).toEqual({ code: 'SUCCESS', data: ['pm/state', { a: 1 }] });
});

test('the page works with a web view that stores nothing', async () => {
  // Init scripts run before the page's own code on each later load, hence the reload. Only setItem
  // throws, so the '1' read below must be kept by the page itself.
  await page.addInitScript(() => {
    Storage.prototype.setItem = () => {
      throw new DOMException('full', 'QuotaExceededError');
    };
  });
  await page.reload();
  await isBooted();
  const kept = await page.evaluate(() => {
    localStorage.setItem('a', '1');
    return localStorage.getItem('a');
  });
  expect([kept, ...errors]).toEqual(['1']);
});

test('machines can be reached though the code for it could not be loaded at first', async () => {
  const tried = new Set<string>();
  // Each URL fails once with 404 and passes when it is asked for again. Two entries in the set
  // mean that two different URLs were tried.
  await page.route(/\/(start-devices|bridge-rpc)-/, (route) => {
    const url = route.request().url();
    if (tried.has(url)) return route.continue();
    tried.add(url);
    return route.fulfill({ status: 404 });
  });
  await page.reload();
  await page.waitForFunction(() => globalThis.KWS && globalThis.__orvelBridgeDispatch);
  expect(tried.size).toBe(2);
  await page.unrouteAll();
});

test('the app is tested as people get it, with each extension built apart from the host', async () => {
  await callPage('loadExt', { extId: 'SabloMax' }, { address: phone.address });
  const own = await page.evaluate(() => new URL('exts/SabloMax/index.js', document.baseURI).href);
  // The browser keeps a timing entry for each resource it loads, so 1 means that the extension's
  // own file was fetched exactly once.
  expect(await page.evaluate((name) => performance.getEntriesByName(name).length, own)).toBe(1);
});

test('the page reloads when the phone is back', async () => {
  // The mark belongs to this document, so it disappears only when a reload has made a new one.
  await page.evaluate(() => document.body.setAttribute('data-old', ''));
  await phone.close();
  await startPhone(phone.options);
  await page.waitForFunction(() => !document.body.hasAttribute('data-old'));
  await isBooted();
  expect(errors).toEqual([]);
});
