/*
 * Serves dist/ over HTTP and opens it in a headless Chromium, with a simulated phone on the same
 * address. The caller gets the loaded page and must call `close`, which ends the browser, both
 * servers and the phone's data folder.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Page } from 'playwright';
import sirv from 'sirv';
import { startPhone } from '../sim/phone';
import { freeAddress } from '../tests/harness/free-address';
import { findChromium } from './chromium.mjs';

/** Opens the app that lies in dist/ beside a phone of its own; `prepare` sees the page before it loads. */
export async function openBuiltApp(prepare: (page: Page, url: string) => unknown) {
  const address = await freeAddress();
  const dataFolder = await mkdtemp(join(tmpdir(), 'phone-'));
  const phone = await startPhone({ address, dataFolder });
  const server = createServer(sirv('dist'));
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, address, resolve));
  const url = `http://${address}:${(server.address() as AddressInfo).port}/`;
  const browser = await chromium.launch({ executablePath: findChromium() });
  const page = await browser.newPage();
  // Runs before the page's own scripts, so the app finds the phone's address on its first load.
  await page.addInitScript((phone) => localStorage.setItem('remote_device_ip', phone), address);
  await prepare(page, url);
  await page.goto(url);
  return {
    page,
    // The data folder goes last, when the phone that was given it has closed.
    async close() {
      await browser.close();
      server.close();
      await phone.close();
      await rm(dataFolder, { recursive: true, force: true });
    },
  };
}
