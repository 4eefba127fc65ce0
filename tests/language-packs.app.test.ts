/*
 * Checks how texts reach the page's `_localization`, from extensions and from downloaded packs. A
 * small server on the phone's address delivers an archive built in memory, and a route in the
 * browser answers the request for the announcement, so version and checksum can be varied apart
 * from the archive. Both tests use one page, and the first switches back to English, in which the
 * second reads its title.
 */
import { createHash } from 'node:crypto';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { strToU8, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { cleanUp } from './harness/clean-up';
import { openPage } from './harness/page';
import { startPhone } from './harness/phone';

const phone = await startPhone();
const { page } = await openPage(phone.address);
await page.getByRole('button').first().waitFor();

/** Serves an archive of language packs, as the maker announces it. */
async function serveArchive(files: Record<string, unknown>): Promise<{ fileUrl: string; fileMd5: string }> {
  // Each key becomes a path in the archive and each value its JSON text. The checksum is taken
  // later from the packed bytes, as they are downloaded.
  const entries = Object.entries(files).map(([name, content]) => [name, strToU8(JSON.stringify(content))]);
  const archive = zipSync(Object.fromEntries(entries));
  const server = createServer((_, reply) => reply.end(archive));
  await new Promise<void>((resolve) => server.listen(0, phone.address, resolve));
  cleanUp(async () => void server.close());
  const fileUrl = `http://${phone.address}:${(server.address() as AddressInfo).port}/packs.zip`;
  return { fileUrl, fileMd5: createHash('md5').update(archive).digest('hex') };
}

test('the texts of every loaded extension stay when the language changes', async () => {
  const texts = await page.evaluate(async () => {
    _localization.updateExtLocalFile({ zh: { first: { title: '一' } } });
    // The second update is for the same language and must add to the first, not replace it.
    _localization.updateExtLocalFile({ zh: { second: { title: '二' } } });
    await _localization.updateLocal('zh');
    const shown = ['first.title', 'second.title'].map((key) => _localization.text(key));
    await _localization.updateLocal('en');
    return shown;
  });
  expect(texts).toEqual(['一', '二']);
});

test('newer language packs take the place of the old ones and show at once', async () => {
  const archive = await serveArchive({
    'manifest.json': {
      version: '1.10.0',
      supportLangs: { en: { name: 'English' }, de: { name: 'Deutsch' } },
    },
    'en/language.json': { business: { title: 'Good to see you' } },
    'en/customizable.json': {},
  });
  const appVersion = String(await page.evaluate(() => QoApi.app.getAppVersion()));
  // The route reads this object anew for each request, so changing its checksum below also changes
  // the next announcement.
  const announced = { ...archive, version: '1.10.0' };
  // The entry for the app's own version offers 1.9.0 and the general one 1.10.0, which has to win.
  // Compared as text, 1.10.0 would come before 1.9.0 and lose.
  await page.route('**/i18n-upload/**', (route) =>
    route.fulfill({ json: { [appVersion]: { ...archive, version: '1.9.0' }, '0.0.0': announced } }),
  );
  const title = await page.evaluate(() => _localization.text('business.title'));
  // With a wrong checksum the update must report false and leave the old title. The archive stays
  // the same for the second attempt, so the checksum alone makes the difference.
  announced.fileMd5 = 'that of another archive';
  expect(await page.evaluate(() => _localization.update())).toBe(false);
  expect(await page.evaluate(() => _localization.text('business.title'))).toBe(title);
  announced.fileMd5 = archive.fileMd5;
  expect(await page.evaluate(() => _localization.update())).toBe(true);
  await page.waitForFunction(() => _localization.text('business.title') === 'Good to see you');
  expect(await page.evaluate(() => _localization.supportLangs.map(({ lang }) => lang))).toEqual(['en', 'de']);
  // The same announcement is still being served, but its version is now installed, so there is
  // nothing left to fetch.
  expect(await page.evaluate(() => _localization.checkShouldUpdate())).toBeUndefined();
});
