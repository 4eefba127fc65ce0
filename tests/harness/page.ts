import { type Browser, chromium, type Page } from 'playwright';
import { afterAll, inject } from 'vitest';
import { findChromium } from '@/scripts/chromium.mjs';
import { PATIENCE } from '../patience';
import { type AppSystem, installApp } from './in-app';
import { speedUp } from './page-clock';

/** The page was built for the cloud of the settings. */
const SETTINGS_CLOUD = '127.0.0.1:9600';

/** The open browsers, by the address of their cloud. */
const browsers = new Map<string | undefined, Promise<Browser>>();
afterAll(async () => {
  for (const browser of browsers.values()) await (await browser).close();
});

/** A test may bring a cloud of its own. The page's requests aren't routed there, since that takes the browser's cache away. */
function launch(cloudUrl?: string): Promise<Browser> {
  const args = cloudUrl ? [`--host-resolver-rules=MAP ${SETTINGS_CLOUD} ${new URL(cloudUrl).host}`] : [];
  return chromium.launch({ executablePath: findChromium(), args });
}

export interface OpenPage {
  page: Page;
  /** Errors on the page that nobody has caught. */
  errors: string[];
}

interface PageOptions {
  /** The page's timers run up to so many times as fast. */
  speed?: number;
  /** Where the app is served. */
  url?: string;
  /** The system of the app in whose web view the page runs; without it, it runs in a browser beside the phone. */
  inApp?: AppSystem;
}

/** Opens the app in a fresh browser profile, linked to the phone and the cloud at these addresses. */
export async function openPage(
  phoneAddress: string,
  cloudUrl?: string,
  { speed = 1, url = inject('pageUrl'), inApp }: PageOptions = {},
): Promise<OpenPage> {
  // The first pages of a run wait until the app is built, however long that takes.
  await fetch(url);
  const browser = browsers.get(cloudUrl) ?? launch(cloudUrl);
  browsers.set(cloudUrl, browser);
  const page = await (await browser).newPage({
    viewport: { width: 390, height: 844 },
    // The machines' certificates are their own.
    ignoreHTTPSErrors: true,
  });
  page.setDefaultTimeout(6 * PATIENCE);
  if (speed !== 1) await speedUp(page, speed, url);
  const errors: string[] = [];
  page.on('pageerror', (error) => errors.push(error.stack ?? error.message));
  // The runner shows these lines with a test that fails.
  page.on('console', (line) => {
    if (line.type() === 'error' || line.type() === 'warning') console.warn(`[page] ${line.text()}`);
  });
  page.on('requestfailed', (request) =>
    console.warn(`[page] ${request.failure()?.errorText} ${request.url()}`),
  );
  await page.addInitScript((address) => localStorage.setItem('remote_device_ip', address), phoneAddress);
  if (inApp) await page.addInitScript(installApp, { address: phoneAddress, system: inApp });
  await page.goto(url);
  return { page, errors };
}
