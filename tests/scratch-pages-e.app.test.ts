/*
 * Photographs the calibration pages of two machines in several languages, reaching them through
 * the device service page of the start menu. `openMachine` reloads the page in the wanted language
 * and opens the settings of the named machine, so each step starts afresh. For the first machine
 * each calibration is opened, started if possible and left again; for the second only the first
 * one is shown.
 */
import { test } from 'vitest';
import { startCloud } from './harness/cloud';
import { startMachines } from './harness/machines';
import { openPage } from './harness/page';
import { startPhone } from './harness/phone';
const phone = await startPhone();
const cloud = await startCloud(phone.address);
await startMachines(phone, cloud);
const { page, errors } = await openPage(phone.address, cloud.url, { speed: 2 });
page.setDefaultTimeout(12000);
await page.setViewportSize({ width: 360, height: 640 });
const shot = async (name: string) => { await page.waitForTimeout(600); await page.screenshot({ path: `/tmp/pages-walk/e-${name}.png` }); };
const step = async (name: string, run: () => Promise<unknown>) => {
  try { await run(); } catch (e) { console.log('STEP FAILED', name, String(e).slice(0, 400)); await shot(`${name}-FAILED`); }
};
const openMachine = async (lang: string, name: string) => {
  // Both are set before the reload, which then starts on the start page in the new language.
  await page.evaluate((l) => { localStorage.setItem('LANG_KEY', l); location.hash = '#/'; }, lang);
  await page.reload();
  await page.getByRole('button', { name: '设备服务调试' }).click();
  await page.getByRole('button', { name: '进入设备列表' }).click();
  // Every element around the card also contains the name and the button. Outer elements come
  // before inner ones in document order, so the last match is the innermost that holds both.
  const card = page.locator('li, article, .device-card, .ovd-cell, section, div').filter({ has: page.getByText(name, { exact: true }) }).filter({ has: page.getByRole('button', { name: '详情' }) }).last();
  await card.getByRole('button', { name: '详情' }).click();
  await page.locator('.setting-item').first().waitFor({ timeout: 20000 });
};
test('e', async () => {
  for (const lang of ['de', 'it'])
    await step(`sablo-${lang}`, async () => {
      await openMachine(lang, 'Sablo Max');
      await page.locator('.setting-item').last().click();
      await shot(`sablo-${lang}-calibrations`);
      const count = await page.locator('.content-item button').count();
      for (let i = 0; i < count; i++) {
        // Looked up anew in each round, because the list was left and shown again since the last
        // one.
        await page.locator('.content-item button').nth(i).click();
        await shot(`sablo-${lang}-cal${i}`);
        const start = page.locator('.laser-calibration button.ovd-button--primary').last();
        // `isVisible` answers at once without waiting, so a calibration without a start button
        // just skips this picture.
        if (await start.isVisible().catch(() => false)) { await start.click().catch(() => undefined); await shot(`sablo-${lang}-cal${i}-next`); }
        // Imitates the phone's back key: the page gets the event, but the browser's history does
        // not move.
        await page.evaluate(() => dispatchEvent(new PopStateEvent('popstate')));
        // Not each calibration offers a cancel button here, so after 2 seconds its absence is
        // accepted. A dialog that asks about leaving is then answered with its last button, so the
        // next round can find the list.
        await page.locator('.laser-calibration__cancel').click({ timeout: 2000 }).catch(() => undefined);
        await page.waitForTimeout(700);
        if (await page.locator('.ovd-dialog').isVisible().catch(() => false)) await page.locator('.ovd-dialog button').last().click();
        await page.waitForTimeout(700);
      }
    });
  for (const lang of ['ja', 'de'])
    await step(`fennow-${lang}`, async () => {
      await openMachine(lang, 'Fennow Max');
      await page.locator('.setting-item').last().click();
      await shot(`fennow-${lang}`);
      // No way back is needed after this one, as the next language begins with a reload.
      await page.locator('.content-item button').first().click();
      await shot(`fennow-${lang}-cal`);
    });
  console.log('ERRORS', JSON.stringify(errors));
}, 300000);
