/*
 * Takes pictures of the settings, calibration, guide, report and set-up pages in several
 * languages, in dark colours and with large type. Each step begins with `home`, which reloads the
 * start page in the wanted language, and `list`, which opens the device list from there, so no
 * step depends on where the last one stopped. Failures are logged and photographed without ending
 * the test.
 */
import { test } from 'vitest';
import { startCloud } from './harness/cloud';
import { startMachines } from './harness/machines';
import { openPage } from './harness/page';
import { startPhone } from './harness/phone';

const phone = await startPhone();
const cloud = await startCloud(phone.address);
const machines = await startMachines(phone, cloud);
const { page, errors } = await openPage(phone.address, cloud.url, { speed: 2 });
await page.setViewportSize({ width: 360, height: 640 });
page.setDefaultTimeout(15000);
const shot = async (name: string) => {
  await page.waitForTimeout(600);
  await page.screenshot({ path: `/tmp/pages-walk/b-${name}.png` });
};
/**
 * Because the error is caught here, a failing step costs only its own remaining pictures. Page
 * errors are logged once after all steps.
 */
const step = async (name: string, run: () => Promise<unknown>) => {
  try {
    await run();
  } catch (e) {
    console.log('STEP FAILED', name, String(e).slice(0, 300));
    await shot(`${name}-FAILED`);
  }
};
const home = async (lang: string, dark = false, font = '') => {
  // The emulated colour scheme outlasts a reload, so it is set on every call. This is how the
  // steps after the dark one get light colours again.
  await page.emulateMedia({ colorScheme: dark ? 'dark' : 'light' });
  await page.evaluate((l) => localStorage.setItem('LANG_KEY', l), lang);
  // A change of the hash alone does not load the page anew. The language is stored and the hash
  // reset first, so that the reload starts on the start page with both in place.
  await page.evaluate(() => {
    location.hash = '#/';
  });
  await page.reload();
  // This button keeps its Chinese name whatever language is set, which makes it a landmark for all
  // of them.
  await page.getByRole('button', { name: '打开设备列表' }).waitFor();
  // Added after the reload, which would have thrown the style away.
  if (font) await page.addStyleTag({ content: `html{font-size:${font} !important}` });
};
const list = async () => {
  await page.getByRole('button', { name: '打开设备列表' }).click();
  await page.getByRole('listitem').first().waitFor();
};
test('looks', async () => {
  await step('settings-de', async () => {
    await home('de', false);
    await list();
    await shot('list-de');
    await page.getByRole('listitem').filter({ hasText: 'Tarvo' }).first().click();
    await page.locator('.setting-item').first().waitFor();
    await shot('settings-de');
    for (const [i, name] of [
      [0, 'base'],
      [1, 'device'],
    ] as const) {
      // Entries are picked by position, as their texts change with the language.
      await page.locator('.setting-item').nth(i).click();
      await shot(`settings-de-${name}`);
      await page.addStyleTag({ content: 'html{font-size:130% !important}' });
      await shot(`settings-de-${name}-130`);
      // `addStyleTag` appends to the head, so the last style is the 130% one. Without its removal
      // the next entry's first picture would have large type as well.
      await page
        .locator('style')
        .last()
        .evaluate((s) => s.remove());
      await page.locator('.setting-header button').click();
    }
  });
  // The language is part of each picture's name, so a further one in this array would not
  // overwrite the pictures of `es`.
  for (const lang of ['es'])
    await step(`settings-${lang}`, async () => {
      await home(lang);
      await list();
      await page.getByRole('listitem').filter({ hasText: 'Tarvo' }).first().click();
      await page.locator('.setting-item').nth(1).click();
      await shot(`settings-${lang}-device`);
      await page.locator('.setting-header button').click();
      await page.locator('.setting-item').last().click();
      await shot(`settings-${lang}-calib`);
      // Test ids and not texts lead through the calibration, so the same path works in any
      // language.
      await page.getByTestId('setting-start-calibration-btn').click();
      await shot(`calib-${lang}-1`);
      await page.getByTestId('red-blue-start').click();
      await shot(`calib-${lang}-2`);
      await page.getByTestId('red-blue-next').click();
      await shot(`calib-${lang}-3`);
    });
  await step('dark', async () => {
    await home('it', true);
    await list();
    await shot('list-it-dark');
    await page.locator('footer button').click();
    await page.getByText('Sablo Max', { exact: true }).click();
    await page.locator('.connect-helper__diagnosis').scrollIntoViewIfNeeded();
    await shot('guide-it-dark');
    await page.locator('.connect-helper__diagnosis').click();
    await shot('selector-it-dark');
  });
  await step('report without cable', async () => {
    await home('de');
    await list();
    await page.locator('footer button').click();
    await page.locator('.connect-helper__models button').nth(3).click();
    await page.locator('.connect-helper__diagnosis').click();
    await page.locator('.select-device').getByRole('listitem').first().click();
    // The buttons come at the end of the diagnosis, so this click may wait 30 seconds instead of
    // the default 15.
    await page.locator('.troubleshooting__buttons button').last().click({ timeout: 30000 });
    await page.waitForTimeout(2500);
    await shot('report-nocable-de');
    // The message is photographed first and then tapped away, so that the second picture shows the
    // page without it.
    await page.locator('.ovd-toast').click();
    await page.waitForTimeout(400);
    await shot('report-toast-closed-de');
  });
  await step('setup pictures', async () => {
    await home('en');
    await list();
    await page.getByRole('button', { name: 'Add a device' }).click();
    // A position past the end is cut to the end, so this shows the last models whatever the height
    // of the list.
    await page.locator('.select-model').evaluate((e) => e.scrollTo(0, 9999));
    await shot('models-en');
    await page.getByRole('button', { name: 'Tarvo', exact: true }).click();
    await page.getByRole('button', { name: 'Workshop', exact: true }).click();
    await page.getByPlaceholder('Password').fill('wrong password');
    await page.getByRole('button', { name: 'Connect', exact: true }).click();
    // The refusal comes from the machine's attempt to join, so the picture waits for its text.
    await page.getByText('Wrong password', { exact: true }).waitFor();
    await shot('wrong-password');
  });
  console.log('ERRORS', JSON.stringify(errors));
}, 300000);
