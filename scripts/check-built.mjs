import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium } from 'playwright';
import sirv from 'sirv';
import { register } from 'tsx/esm/api';
import { findChromium } from './chromium.mjs';

// Opens the built app beside a phone of its own and fails unless it shows itself without an error.
register();
const { startPhone } = await import('../sim/phone/index.ts');

const PHONE = '127.0.77.1';
const dataFolder = await mkdtemp(join(tmpdir(), 'phone-'));
const phone = await startPhone({ address: PHONE, dataFolder });
const server = createServer(sirv('dist')).listen(0, '127.0.0.1');
const browser = await chromium.launch({ executablePath: findChromium() });
const errors = [];
try {
  const page = await browser.newPage();
  page.on('pageerror', (error) => errors.push(error.stack ?? error.message));
  await page.addInitScript((address) => localStorage.setItem('remote_device_ip', address), PHONE);
  await page.goto(`http://127.0.0.1:${server.address().port}/`);
  await page.waitForSelector('#app > *', { timeout: 20_000 });
} catch (error) {
  errors.push(error.message);
} finally {
  await browser.close();
  server.close();
  await phone.close();
  await rm(dataFolder, { recursive: true, force: true });
}
if (errors.length) {
  console.error(`The built app does not start:\n${errors.join('\n')}`);
  process.exit(1);
}
console.log('The built app starts.');
