/*
 * Follows a user from a machine that can't be reached, through the diagnosis of the network, to a
 * report that arrives in the cloud. The tests share one page and depend on their order: the first
 * ends where a report is offered, the second opens the form and leaves it again, and the third
 * fills it in and sends it. Uncaught errors of the page are checked after each of them.
 */
import { writeFile } from 'node:fs/promises';
import type { Route } from 'playwright';
import { afterEach, expect, test } from 'vitest';
import { USER_FOLDER } from '@/sim/phone/files';
import { startCloud } from './harness/cloud';
import { startMachines } from './harness/machines';
import { openPage } from './harness/page';
import { sleepPage } from './harness/page-clock';
import { startPhone } from './harness/phone';

const phone = await startPhone();
const cloud = await startCloud(phone.address);
const machines = await startMachines(phone, cloud);
const laser = machines.machineOf('LR360SIM0004');
const { page, errors } = await openPage(phone.address, cloud.url, { speed: 10 });

/** A photo of one pixel. */
const PIXEL = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);

const button = (name: string) => page.getByRole('button', { name, exact: true });
const text = (content: string) => page.getByText(content, { exact: true });
const laserRow = page.getByRole('listitem').filter({ hasText: 'Tarvo' }).first();

afterEach(() => expect(errors).toEqual([]));

test('after three failed connections the page says what is wrong with the network, and checks it again each time', async () => {
  await button('打开设备列表').click();
  await laserRow.waitFor();
  laser.setSwitches({ lan: false, cloud: false });
  await laser.ready;
  // A tap is ignored while the app is still connecting to the machine.
  const diagnose = button('Diagnose now');
  // Each round taps once and then looks for the offer of a diagnosis. A tap that can't be made
  // within a second is dropped, so a covered or busy row costs one round and not the test.
  const tapAgain = async () => {
    await laserRow.click({ timeout: 1000 }).catch(() => undefined);
    return diagnose.isVisible();
  };
  await expect.poll(tapAgain).toBe(true);
  await diagnose.click();
  await text('The device does not answer reliably').waitFor();

  // Two things are wrong at once, so the page has to name both and not stop at the first.
  Object.assign(phone.network, { wifi: '', vpn: true });
  await button('Check again').click();
  await text('Your phone is on another network').waitFor();
  await text('A VPN is on').waitFor();

  Object.assign(phone.network, { wifi: 'Workshop', vpn: false });
  laser.setSwitches({ lan: true, cloud: true });
  await laser.ready;
  await button('Check again').click();
  await text('Same Wi-Fi network').waitFor();
  await button('Send a report').waitFor();
});

test('a report says when the machine on the cable gives no log', async () => {
  laser.setSwitches({ usb: true });
  await page.evaluate(() => {
    const { feedbackManager: manager } = globalThis as unknown as Record<string, Record<string, unknown>>;
    const { getFirmwareLogFile } = manager!;
    // The replacement works for one call: it puts the original method back and then returns null
    // for a missing log. The next test therefore gets a real log again.
    manager!.getFirmwareLogFile = async () => {
      Object.assign(manager!, { getFirmwareLogFile });
      return null;
    };
  });
  await button('Send a report').click();
  await text('The log of the device could not be fetched').waitFor();
  await page.locator('.feedback').getByRole('button', { name: 'Back' }).click();
  // The form has to be gone before the next test opens a new one.
  await page.locator('.feedback').waitFor({ state: 'detached' });
});

test('a report takes photos, a video and the log of the machine on the cable, and is sent once', async () => {
  for (const name of ['bed.png', 'screen.png', 'clip.mp4']) {
    // Only `bed.png` is a real image, since its width is checked below. For the others their own
    // name will do as content.
    await writeFile(phone.files.onDisk(`${USER_FOLDER}/${name}`), name === 'bed.png' ? PIXEL : name);
  }
  laser.setSwitches({ usb: true });
  await button('Send a report').click();
  await text('The log of the device is ready').waitFor();
  await text('The device is switched on, but grey in the list').click();
  await page.locator('.ovd-uploader__upload').click();
  await button('Choose from the album').click();
  const photo = page.locator('.ovd-uploader img').first();
  // A width of 1 proves that the photo was decoded, as an image that is not loaded reports 0.
  await expect.poll(() => photo.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(1);
  await page.getByPlaceholder('Describe the problem').fill('It stays grey.');

  // The link is gone in the middle.
  await page.route('**/event_log', (route) => route.abort());
  // The message is only visible for a moment, as the page's clock runs fast: the page itself looks for it in every frame.
  const refusal = page.waitForFunction(() => document.body.textContent?.includes('The report was not sent.'));
  // The wait for the message was started before this click and is awaited after it; started later,
  // it could miss the message.
  await button('Send').click();
  await refusal;
  await page.unroute('**/event_log');

  // The store takes the log of the app and never answers.
  const stalled: Route[] = [];
  // The requests are collected but neither answered nor passed on, so the upload hangs until the
  // page gives it up.
  await page.route('**/objects/**', (route) => void stalled.push(route));
  await button('Send').click();
  await expect.poll(() => stalled).toHaveLength(1);
  // The page's time may run on only when the upload is known to hang, or the time limit might not
  // have begun yet.
  await sleepPage(page, 180_000, 0);
  await page.locator('.loading-overlay').waitFor({ state: 'hidden' });
  await page.unroute('**/objects/**');
  // Neither failed attempt has left a report, so the one counted below comes from the last
  // attempt.
  expect(cloud.state.reports).toEqual([]);

  // Two quick clicks stand for an impatient user and must lead to a single report.
  await button('Send').dblclick();
  await expect.poll(() => cloud.state.reports).toHaveLength(1);
  const [report] = cloud.state.reports;
  expect(report).toMatchObject({
    eventType: '连接失败',
    deviceSN: laser.model.sn,
    feedBackExperience: 'The device is switched on, but grey in the list',
    feedBack: 'It stays grey.',
  });
  const addresses = [report!.appLogUrl, report!.firmwareLogUrl, ...(report!.feedBackMedias as string[])];
  // Everything up to the last dot is cut off, so `logs/a.tar.gz` would leave `gz`. The order is
  // the app's log, the machine's log, then the media.
  expect(addresses.map((address) => String(address).replace(/^.*\./, ''))).toEqual([
    'txt',
    'gz',
    'png',
    'png',
    'mp4',
  ]);
  const objects = [...cloud.state.objects.values()].map((content) => Buffer.from(content));
  // There may be more objects than addresses, as failed attempts can leave some behind. The count
  // also keeps the search below from passing on an empty store.
  expect(objects.length).toBeGreaterThanOrEqual(addresses.length);
  // No stored file may contain a user's password or a token. The matches are compared with an
  // empty list, so a failure shows which one was found.
  const secrets = [...cloud.state.users.map(({ password }) => password), ...cloud.state.tokens.keys()];
  expect(secrets.filter((secret) => objects.some((object) => object.includes(secret)))).toEqual([]);
});
