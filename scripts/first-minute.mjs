import { readFile, rm, writeFile } from 'node:fs/promises';
import { chromium } from 'playwright';
import { register } from 'tsx/esm/api';
import { createServer } from 'vite';
import { findChromium } from './chromium.mjs';

// Takes README's picture of the first minute again, by doing what the picture shows: npm run picture
const PICTURE = 'docs/first-minute.png';
const PHONE = { width: 390, height: 844 };

register();
const { freeAddress } = await import('../tests/harness/free-address.ts');
const { startStandIns } = await import('../sim/all.ts');

const address = await freeAddress();
await startStandIns({ phoneAddress: address });
const server = await createServer({
  server: { port: 0, hmr: false, watch: null },
  logLevel: 'error',
  // Another cache than that of `npm start`, which may be running.
  cacheDir: 'node_modules/.vite/picture',
});
await server.listen();
const [app] = server.resolvedUrls.local;

const browser = await chromium.launch({ executablePath: findChromium() });
const context = await browser.newContext({ viewport: PHONE, ignoreHTTPSErrors: true });
await context.addInitScript((phone) => localStorage.setItem('remote_device_ip', phone), address);
const open = async (url) => {
  const page = await context.newPage();
  await page.goto(url);
  return page;
};
/** The developers' pages are in Chinese, for which this computer may have no font. */
async function showChinese(page) {
  const folder = 'node_modules/@fontsource/noto-sans-sc/';
  const rules = await readFile(`${folder}400.css`, 'utf8');
  const font = rules.replaceAll('Noto Sans SC', 'Inter').replaceAll('url(./', `url(${app}${folder}`);
  // A letter is only looked for in fonts of the same weight, and the app has its font in these.
  const weights = ['100 900', 400, 500, 700];
  const styles = weights.map((weight) => font.replaceAll('weight: 400', `weight: ${weight}`)).join('');
  await page.evaluate(async (content) => {
    const style = Object.assign(document.createElement('style'), { textContent: content });
    // If two fonts have a letter, the browser takes the one that is defined later: the app's own.
    document.head.prepend(style);
    await new Promise(requestAnimationFrame);
    await document.fonts.ready;
  }, styles);
}
const press = (page, name) => page.getByRole('button', { name, exact: true }).click();

const jobs = await open(`${app}dev/jobs/`);
await jobs.getByRole('radio', { name: 'Drawing' }).click();
await press(jobs, 'Open in the app');
await jobs.getByText('Burnt area').waitFor();
await jobs.getByText('is open in the app').waitFor({ state: 'hidden' });

const phone = await open(app);
await press(phone, '打开设备列表');
await phone.getByText('Tarvo', { exact: true }).click();
// A machine that has answered shows its settings.
await phone.getByText('Basic information').waitFor();
await phone.getByText('Connecting', { exact: true }).waitFor({ state: 'hidden' });
const connected = await phone.screenshot();

await phone.goBack();
await phone.getByText('Tarvo', { exact: true }).waitFor();
await phone.goBack();
await press(phone, 'Tarvo 接口验证');
await press(phone, '打开加工调试页');
await press(phone, '上传设计');
await phone.getByText('BEFORE_START').first().waitFor();
await press(phone, '开始');
const machines = await open(`http://${address}:9700/`);
const laser = machines.locator('article').filter({ has: machines.getByRole('heading', { name: 'LR360' }) });
// A job takes half a minute.
await machines.waitForTimeout(20_000);
await phone.getByRole('heading', { name: '加工状态' }).evaluate((heading) => {
  scrollTo(0, heading.getBoundingClientRect().top + scrollY - 64);
});
await showChinese(phone);

const steps = [
  ['Open a design', await jobs.screenshot()],
  ['Tap a machine', connected],
  ['Send it the job', await phone.screenshot()],
  ['Watch it burn', await laser.screenshot()],
];
const figures = steps.map(
  ([text, shot]) =>
    `<figure><figcaption>${text}</figcaption><img src="data:image/png;base64,${shot.toString('base64')}"></figure>`,
);
const sheet = await context.newPage();
await sheet.setViewportSize({ width: 4 * (PHONE.width + 24) + 24, height: PHONE.height + 100 });
await sheet.setContent(`<style>
  body { display: flex; gap: 24px; margin: 0; padding: 20px 24px 24px; background: #e9ebf0; font: 600 22px system-ui }
  figure { margin: 0 } figcaption { margin-bottom: 12px } img { width: ${PHONE.width}px; border-radius: 20px }
</style>${figures.join('')}`);
await writeFile(PICTURE, await sheet.screenshot({ fullPage: true }));
console.log(`\n${PICTURE} is new.`);

await browser.close();
for (const name of ['phone', 'machines'])
  await rm(`.data/${name}-${address}`, { recursive: true, force: true });
process.exit();
