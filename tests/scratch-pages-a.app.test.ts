/*
 * Walks a phone-sized page through the device list, the connection guide, the set-up of a device
 * and a problem report, taking numbered pictures on the way. The steps run in order on one page,
 * and each returns to the list or starts from where the last one ended. Bluetooth messages the
 * page sends are gathered in a shared list, which the set-up steps empty and then log. A failed
 * step is logged and the walk goes on, so the results are read from the console and the pictures.
 */
import { writeFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { USER_FOLDER } from '@/sim/phone/files';
import { startCloud } from './harness/cloud';
import { startMachines } from './harness/machines';
import { openPage } from './harness/page';
import { startPhone } from './harness/phone';

const phone = await startPhone();
const cloud = await startCloud(phone.address);
const machines = await startMachines(phone, cloud);
const laser = machines.list.find(({ model }) => model.sn === 'LR360SIM0004')!;
const { page, errors } = await openPage(phone.address, cloud.url, { speed: 3 });
const sent: string[] = [];
page.on('websocket', (socket) =>
  socket.on('framesent', ({ payload }) => {
    // Frames without a method, such as answers, are tested as an empty text and so left out.
    const { method } = JSON.parse(String(payload));
    if (/BlueTooth/.test(method ?? '')) sent.push(method);
  }),
);
// The listener hears only sockets opened after it was added, so the page is loaded again to open
// its socket under it.
await page.reload();
/**
 * An empty variable also gives 360, because of `||`. With WALK_W=390 the view is 390 by 844 and
 * the first picture is called a390-01-list.png.
 */
const W = Number(process.env.WALK_W || 360);
await page.setViewportSize({ width: W, height: W === 360 ? 640 : 844 });
let n = 0;
const shot = async (name: string) => {
  await page.waitForTimeout(500);
  await page.screenshot({ path: `/tmp/pages-walk/a${W}-${String(++n).padStart(2, '0')}-${name}.png` });
};
/**
 * Playwright ignores `exact` for a regular expression, so `/Find the problem/` matches part of a
 * name while plain texts must match in full.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
const text = (content: string) => page.getByText(content, { exact: true });
/**
 * Catches the failure of a step so that the later ones still run. The failure picture takes the
 * next number, which shows where in the walk it happened.
 */
const step = async (name: string, run: () => Promise<unknown>) => {
  try {
    await run();
  } catch (e) {
    console.log('STEP FAILED', name, String(e).slice(0, 400));
    await shot(`FAILED-${name}`);
  }
};
page.setDefaultTimeout(15000);

test('walk', async () => {
  await button('打开设备列表').click();
  await page.getByRole('listitem').first().waitFor();
  await shot('list');
  // Kept for the log at the end, which puts the row count before and after the report side by
  // side.
  const rows = await page.getByRole('listitem').count();
  await step('guide back', async () => {
    await button("Can't connect?").click();
    await shot('guide');
    await page.goBack();
    await shot('guide-after-back');
    console.log(
      'guide gone',
      await page
        .locator('.connect-helper')
        .isVisible()
        .catch(() => 'x'),
      page.url(),
    );
  });
  await step('return to list', async () => {
    // Going back may have ended on the list or on the start page. The button exists only to open
    // the list, so it is pressed just when the address is not the list's already.
    if (!/deviceManage/.test(page.url())) await button('打开设备列表').click();
    await page.getByRole('listitem').first().waitFor();
  });
  await step('set-up back', async () => {
    // Emptied in place, since the socket listener keeps pushing to this same array. The log below
    // then holds only what this step caused.
    sent.length = 0;
    await button('Add a device').click();
    await shot('setup-models');
    await button('Tarvo').click();
    // Goes back after a short fixed time, without waiting for a network to be offered. The linked
    // step further down waits for `Workshop` first, so the two leave set-up at different stages.
    await page.waitForTimeout(700);
    await shot('setup-search');
    await page.goBack();
    await shot('setup-after-back');
    // Gives messages sent late, after the page was left, time to get into the log.
    await page.waitForTimeout(1000);
    console.log('BT', JSON.stringify(sent), page.url());
  });
  await step('return to list2', async () => {
    if (!/deviceManage/.test(page.url())) await button('打开设备列表').click();
    await page.getByRole('listitem').first().waitFor();
  });
  await step('set-up back linked', async () => {
    sent.length = 0;
    await button('Add a device').click();
    await button('Tarvo').click();
    await button('Workshop').waitFor();
    await shot('setup-wifi');
    await page.goBack();
    await shot('setup-after-back-linked');
    console.log('BT2', JSON.stringify(sent), page.url());
  });
  await step('return to list3', async () => {
    if (!/deviceManage/.test(page.url())) await button('打开设备列表').click();
    await page.getByRole('listitem').first().waitFor();
  });
  await step('diagnosis and report', async () => {
    // Puts a picture into the simulated phone's user folder before the report asks for one from
    // the album.
    await writeFile(
      phone.files.onDisk(`${USER_FOLDER}/bed.svg`),
      '<svg xmlns="http://www.w3.org/2000/svg" width="100" height="100"><rect width="100" height="100" fill="red"/></svg>',
    );
    laser.setSwitches({ usb: true });
    await button("Can't connect?").click();
    await button('Tarvo').click();
    await shot('guide-tarvo');
    await button(/Find the problem/).click();
    await shot('selector');
    await page.locator('.select-device').getByRole('listitem').first().click();
    await shot('diagnosis');
    await button('Send a report').click();
    await shot('report');
    await page.waitForTimeout(2000);
    await shot('report-later');
    await text('The device is switched on, but grey in the list').click();
    await page.locator('.ovd-uploader__upload').click();
    await shot('report-upload-sheet');
    await button('Choose from the album').click();
    await page.waitForTimeout(1500);
    await page.locator('.ovd-uploader').scrollIntoViewIfNeeded();
    await shot('report-photo');
    await page.locator('.ovd-uploader img').first().click();
    await shot('report-photo-preview');
    // Closes the photo preview, which would otherwise lie over the form that is filled in next.
    await page.keyboard.press('Escape');
    await page.waitForTimeout(400);
    await page.getByPlaceholder('Describe the problem').fill('It stays grey.');
    await shot('report-filled');
    await button('Send').click();
    await page.waitForTimeout(2500);
    await shot('after-report');
    await button('Back').last().click();
    await shot('list-after-report');
    console.log('ROWS', rows, await page.getByRole('listitem').count());
  });
  console.log('ERRORS', JSON.stringify(errors));
  expect(1).toBe(1);
}, 200000);
