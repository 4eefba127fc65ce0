/*
 * Opens the captcha pages as a native sign-in would and records what each of them reports. The
 * page calls native objects that openCaptcha puts in place, and each call travels through
 * tellNative into the told list of the test. This takes a moment, so the tests poll the list.
 * Whether a captcha passes is a switch in the shared cloud, which is turned on again before each
 * test.
 */
import type { Page } from 'playwright';
import { beforeEach, expect, inject, test } from 'vitest';
import { startCloud } from './harness/cloud';
import { openPage } from './harness/page';
import { startPhone } from './harness/phone';

const phone = await startPhone();
const cloud = await startCloud(phone.address);

/** Opens a page as the native sign-in does, and collects what it says to the native side. */
async function openCaptcha(path: string): Promise<{ page: Page; told: [string, unknown][] }> {
  const { page } = await openPage(phone.address, cloud.url);
  const told: [string, unknown][] = [];
  // Has to be there before the captcha page loads, because that page may report as soon as its
  // scripts run.
  await page.exposeFunction('tellNative', (method: string, value: unknown) => told.push([method, value]));
  await page.addInitScript(() => {
    // Makes one recorder for each method. A call without an argument is recorded with undefined,
    // as for onPageReady.
    const tell = (method: string) => (value?: unknown) => {
      void (globalThis as unknown as { tellNative(method: string, value: unknown): void }).tellNative(
        method,
        value,
      );
    };
    const names = ['postMessage', 'onPageReady', 'onPageError', 'onVerificationStarted'];
    const Captcha = Object.fromEntries(names.map((name) => [name, tell(name)]));
    // Offers both native interfaces at once: an object with methods and a WebKit message handler.
    // The name recorded in told shows which one a page used.
    Object.assign(globalThis, {
      Captcha,
      webkit: { messageHandlers: { captchaResult: { postMessage: tell('captchaResult') } } },
    });
  });
  await page.goto(`${inject('pageUrl')}recaptcha/${path}`);
  return { page, told };
}

/**
 * The page sends JSON text, so the order of the keys counts, too.
 */
const result = (success: boolean, token: string, error: string) => [
  'postMessage',
  JSON.stringify({ success, token, error }),
];

beforeEach(() => {
  cloud.state.switches.captchaPasses = true;
});

test.each([
  ['alibaba/index.html', 'captcha-value', 'Alibaba captcha verification failed'],
  ['google/index.html', 'recaptcha-value', 'refused'],
])('%s answers the native side, again and again', async (path, token, failure) => {
  const { page, told } = await openCaptcha(path);
  await expect.poll(() => told).toEqual([['onPageReady', undefined]]);
  await page.evaluate('startVerification()');
  // Entry 0 is onPageReady, so the first result has to be entry 1 and the second one entry 2. Any
  // other report in between would shift them.
  await expect.poll(() => told[1]).toEqual(result(true, token, ''));
  cloud.state.switches.captchaPasses = false;
  await page.evaluate('startVerification()');
  await expect.poll(() => told[2]).toEqual(result(false, '', failure));
});

test('a second tap on the provider\u2019s button counts after a success', async () => {
  const { page, told } = await openCaptcha('alibaba/index.html');
  // Waits for the page's first report, so that the tap doesn't come too early.
  await expect.poll(() => told.length).toBe(1);
  for (const count of [1, 2]) {
    await page.locator('#captcha-trigger').click();
    // Each tap has to bring its own result before the next one: one message after the first, two
    // after the second.
    await expect.poll(() => told.filter(([method]) => method === 'postMessage').length).toBe(count);
  }
});

test('the card page posts one result and leaves its button usable after a refusal', async () => {
  cloud.state.switches.captchaPasses = false;
  const { page, told } = await openCaptcha('alibaba/alibaba-captcha.html');
  const verify = page.locator('#verifyBtn');
  // This page doesn't report that it is ready, so the test waits for its captcha object.
  await page.waitForFunction('window.captcha');
  await verify.click();
  // A message that must not come can't be polled for, so the page gets some time in which it could
  // send one.
  await page.waitForTimeout(100);
  expect(told).toEqual([]);
  cloud.state.switches.captchaPasses = true;
  await verify.click();
  await expect.poll(() => told).toEqual([['captchaResult', { captchaVerifyParam: 'captcha-value' }]]);
  // After a success, another click must not post a second result.
  await verify.click();
  await page.waitForTimeout(100);
  expect(told).toHaveLength(1);
});
