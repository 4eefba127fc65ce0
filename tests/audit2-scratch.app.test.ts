/*
 * Taps at random through the screens of several machines until its time is up, and appends what it
 * finds to a log file. Each round opens one machine from the list, makes up to 16 steps, returns
 * home and looks for what was left behind there. Page errors and bad rounds are logged with the
 * trace of taps that led to them and not asserted, so the log has to be read to know the result.
 */
import { appendFileSync } from 'node:fs';
import { test } from 'vitest';
import { startNativeScreens } from './harness/native-screens';

const log = (...a: unknown[]) => appendFileSync('/tmp/audit2.log', `${a.map((x) => (typeof x === 'string' ? x : JSON.stringify(x))).join(' | ')}\n`);
const { page, errors, machineOf } = await startNativeScreens({ speed: 6 });
page.setDefaultTimeout(3000);
const root = page.getByRole('button', { name: '打开设备列表', exact: true });
/**
 * The same SEED gives the same row of numbers, each from 0 up to but not including 1; seed 1
 * yields about 0.514 first. Timing on the page can still lead two runs apart.
 */
let seed = Number(process.env.SEED ?? 1);
const random = () => {
  seed = (seed * 1103515245 + 12345) % 2147483648;
  return seed / 2147483648;
};
const pick = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)]!;
const ROWS = ['LR360SIM0004', 'CM420SIM0042', 'PV220SIM0022', 'PV230SIM0031', 'EW550SIM0010', 'PV210SIM0030'];
const targets = () =>
  page.evaluate(() => {
    const all = [...document.querySelectorAll<HTMLElement>('button, [role=button], li, [role=listitem], input, .ovd-switch, [role=switch], [role=slider], .ovd-cell, .ovd-overlay')];
    return all.flatMap((el) => {
      const r = el.getBoundingClientRect();
      const [x, y] = [r.x + r.width / 2, r.y + r.height / 2];
      if (r.width < 4 || r.height < 4 || x < 0 || y < 0 || x > innerWidth || y > innerHeight) return [];
      const top = document.elementFromPoint(x, y);
      // Whatever lies on top at the centre has to be the element, its child or its parent;
      // otherwise something covers it and a tap would hit that instead.
      if (!top || !(el.contains(top) || top.contains(el))) return [];
      const text = (el.getAttribute('aria-label') || el.textContent || el.tagName).trim().slice(0, 40);
      return [{ x, y, text }];
    });
  });

test('monkey', { timeout: 1_200_000, retry: 0 }, async () => {
  // Looked at only between rounds, so the last round may run past it; the test's own timeout
  // leaves room for that.
  const until = Date.now() + Number(process.env.MS ?? 200000);
  for (let round = 0; Date.now() < until; round++) {
    const trace: string[] = [];
    await root.click({ timeout: 30_000 });
    const sn = ROWS[round % ROWS.length]!;
    const m = machineOf(sn);
    const row = page.getByRole('listitem').filter({ has: page.getByText(m.name, { exact: true }) }).first();
    await row.click({ timeout: 15000 }).catch((e) => trace.push('no row ' + String(e).slice(0, 60)));
    trace.push(m.name);
    await page.locator('[data-testid=setting-deviceName-text], .setting-base, .device-settings, main').first().waitFor({ timeout: 10000 }).catch(() => trace.push('no settings ' + page.url().slice(-40)));
    for (let step = 0; step < 16; step++) {
      await page.waitForTimeout(80 + random() * 300);
      if (page.url().includes('/device/home') || page.url().includes('deviceManage')) break;
      // One draw picks the step: 4% go back, 2% lose both links, the rest tap.
      const r = random();
      if (r < 0.04) {
        trace.push('BACK');
        await page.goBack().catch(() => undefined);
      } else if (r < 0.06) {
        trace.push('lost');
        m.setSwitches({ lan: false, cloud: false });
        // Not awaited: the links return 1.5 seconds later, while the steps go on.
        setTimeout(() => m.setSwitches({ lan: true, cloud: true }), 1500);
      } else {
        // Targets that would remove the machine or leave the page are kept only 15% of the time,
        // or rounds would soon be over.
        const list = (await targets().catch(() => [])).filter(({ text }) => !/^(Remove|Back|arrow-left)/.test(text) || random() < 0.15);
        if (!list.length) continue;
        const { x, y, text } = pick(list);
        trace.push(text);
        await page.mouse.click(x, y).catch(() => undefined);
      }
      // Emptying the shared array makes sure that an error is logged once, with the trace up to
      // that step.
      if (errors.length) log('ERROR', errors.splice(0).map((e) => e.slice(0, 700)), trace);
    }
    for (let i = 0; i < 12 && !page.url().includes('/device/home'); i++) {
      await page.goBack({ timeout: 2000 }).catch(() => undefined);
      await page.waitForTimeout(200);
    }
    await page.waitForTimeout(1500);
    const state = await page.evaluate(() => ({
      popups: [...document.querySelectorAll<HTMLElement>('.ovd-popup, .ovd-overlay')].filter((e) => getComputedStyle(e).display !== 'none').map((e) => e.textContent?.slice(0, 100)),
      overflow: getComputedStyle(document.body).overflow,
      toasts: [...document.querySelectorAll('.ovd-toast')].map((e) => e.textContent),
    }));
    // A toast is logged with the state but does not make the round a bad one.
    const isBad = state.popups.length || state.overflow !== 'visible' || !(await root.isVisible());
    log(isBad ? 'BAD' : 'ok', round, state, trace);
    if (isBad) {
      // By now seed has moved on from its first value, which sets the names of the pictures apart.
      await page.screenshot({ path: `/tmp/a2-${seed}.png` });
      log('shot', `/tmp/a2-${seed}.png`);
      // Clears what was left over, so that it doesn't spoil the next round.
      await page.reload();
    }
  }
});
