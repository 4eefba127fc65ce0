/*
 * Checks in a real browser, on a blank page, that the sped-up clock keeps moving between its steps
 * and fires no timer early.
 */
import { chromium } from 'playwright';
import { expect, test } from 'vitest';
import { findChromium } from '@/scripts/chromium.mjs';
import { cleanUp } from './clean-up';
import { speedUp } from './page-clock';

test('a tap is later than the button that has just appeared, and a timer no earlier than it was set for', async () => {
  const browser = await chromium.launch({ executablePath: findChromium() });
  cleanUp(() => browser.close());
  const page = await browser.newPage();
  await speedUp(page, 10, 'about:');
  await page.goto('about:blank');
  const [tapped, fired] = await page.evaluate(async () => {
    const appeared = Date.now();
    const end = performance.now() + 5;
    // Blocks the page, so no step of the clock can come in between: only the real time that
    // `Date.now` adds can make the tap later.
    while (performance.now() < end);
    const tap = Date.now();
    await new Promise((resolve) => setTimeout(resolve, 500));
    return [tap - appeared, Date.now() - tap];
  });
  expect(tapped).toBeGreaterThan(0);
  expect(fired).toBeGreaterThanOrEqual(500);
});
