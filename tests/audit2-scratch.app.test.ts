import { appendFileSync } from 'node:fs';
import { test } from 'vitest';
import { startNativeScreens } from './harness/native-screens';

const log = (...a: unknown[]) => appendFileSync('/tmp/audit2.log', `${a.map((x) => (typeof x === 'string' ? x : JSON.stringify(x))).join(' | ')}\n`);
const { page, errors, ask, machineOf, pushes } = await startNativeScreens({ speed: 4 });
const bluetooth: string[] = [];
page.on('websocket', (socket) =>
  socket.on('framesent', ({ payload }) => {
    const [, method] = /"method":"(\w+BlueToothDevice)"/.exec(String(payload)) ?? [];
    if (method) bluetooth.push(method);
  }),
);
await page.reload();
page.setDefaultTimeout(3000);
const root = page.getByRole('button', { name: '打开设备列表', exact: true });
let seed = Number(process.env.SEED ?? 1);
const random = () => {
  seed = (seed * 1103515245 + 12345) % 2147483648;
  return seed / 2147483648;
};
const pick = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)]!;
const SNS = ['LR360SIM0004', 'LR320SIM0001', 'LR310SIM0008', 'PV210SIM0030', 'HN690SIM0020', 'CM420SIM0042', 'EW550SIM0010', 'PV220SIM0022'];

/** What a thumb could hit now. */
const targets = () =>
  page.evaluate(() => {
    const all = [...document.querySelectorAll<HTMLElement>('button, [role=button], li, [role=listitem], input, .ovd-switch, [role=switch], [role=slider], .ovd-cell')];
    return all.flatMap((el, at) => {
      el.dataset.at = String(at);
      const r = el.getBoundingClientRect();
      const [x, y] = [r.x + r.width / 2, r.y + r.height / 2];
      if (r.width < 4 || r.height < 4 || x < 0 || y < 0 || x > innerWidth || y > innerHeight) return [];
      const top = document.elementFromPoint(x, y);
      if (!top || !(el.contains(top) || top.contains(el))) return [];
      const text = (el.getAttribute('aria-label') || el.textContent || el.tagName).trim().slice(0, 40);
      return [{ x, y, text }];
    });
  });

test('monkey', { timeout: 1_200_000, retry: 0 }, async () => {
  const rounds = Number(process.env.ROUNDS ?? 20);
  for (let round = 0; round < rounds; round++) {
    const trace: string[] = [];
    try {
      await root.click({ timeout: 20_000 });
    } catch {
      log('ROOT NOT REACHABLE', round, page.url());
      await page.screenshot({ path: `/tmp/a2-${seed}-root.png` });
      await page.goto(new URL('/', page.url()).href);
      await root.click({ timeout: 30_000 });
    }
    for (let step = 0; step < 24; step++) {
      await page.waitForTimeout(150 + random() * 500);
      if (await root.isVisible().catch(() => false) && !(await page.locator('.ovd-popup:visible').count())) {
        trace.push('list');
        await root.click().catch(() => undefined);
        await page.waitForTimeout(500);
        continue;
      }
      const r = random();
      const sn = pick(SNS);
      if (r < 0.08) {
        if (page.url().includes('/device/home')) continue;
        trace.push('BACK');
        await page.goBack().catch(() => undefined);
        await page.waitForTimeout(500);
      } else if (r < 0.12) {
        trace.push(`lost ${sn}`);
        const m = machineOf(sn);
        m.setSwitches({ lan: false, cloud: false });
        setTimeout(() => m.setSwitches({ lan: true, cloud: true }), 3000);
      } else if (r < 0.14) {
        trace.push(`flame ${sn}`);
        const m = machineOf(sn) as any;
        if (/LR3[26]0/.test(sn)) m.report({ level: 'fatal', module: 'FIRE_RECOGNITION', type: 'FIND_EXCEPTION', info: { level: 2 } });
        else if (/LR310|HN690/.test(sn)) { m.setSwitches({ flame: true }); m.setSwitches({ flame: false }); }
        else if (/CM420/.test(sn)) m.report({ module: '/v1/platform/device/alarm', info: [{ info: { code: 1001 }, level: 'FATAL' }] });
      } else if (r < 0.17) {
        trace.push('native connect');
        const list = pushes<any[]>('onlineDeviceList').at(-1) ?? [];
        const found = list.find((d) => d.sn === sn);
        if (found) void ask('connectExt', { deviceItem: found }).catch(() => undefined);
      } else {
        const list = (await targets().catch(() => [])).filter(({ text }) => !/^(打开|PV220|加载|LR310|设备服务|Tarvo 接口)/.test(text));
        if (!list.length) {
          trace.push('-');
          await page.waitForTimeout(500);
          continue;
        }
        const { x, y, text } = pick(list);
        trace.push(text);
        await page.mouse.click(x, y).catch(() => undefined);
      }
      if (errors.length) {
        log('ERROR', errors.splice(0).map((e) => e.slice(0, 600)), trace);
      }
    }
    for (let i = 0; i < 12 && !page.url().includes('/device/home'); i++) {
      await page.goBack({ timeout: 2000 }).catch(() => undefined);
      await page.waitForTimeout(300);
    }
    for (let i = 0; i < 8; i++) {
      const alarm = page.locator('.device-error-modal:visible, .tip-modal:visible').last();
      if (!(await alarm.count())) break;
      trace.push('ANSWER');
      await alarm.locator('.ovd-button--primary').last().click().catch((e) => trace.push(`UNANSWERABLE ${String(e).slice(0, 80)}`));
      await page.waitForTimeout(400);
    }
    await page.waitForTimeout(2500);
    const state = await page.evaluate(() => ({
      path: location.href.slice(-60),
      popups: [...document.querySelectorAll<HTMLElement>('.ovd-popup, .ovd-overlay')].filter((e) => getComputedStyle(e).display !== 'none').map((e) => e.textContent?.slice(0, 80)),
      overflow: getComputedStyle(document.body).overflow,
      toasts: [...document.querySelectorAll('.ovd-toast')].map((e) => e.textContent),
    }));
    const lastScan = bluetooth.lastIndexOf('scanBlueToothDevice');
    const isScanning = lastScan >= 0 && !bluetooth.slice(lastScan).includes('stopScanBlueToothDevice');
    const isBad = state.popups.length || state.overflow !== 'visible' || isScanning || !(await root.isVisible());
    log(isBad ? 'BAD' : 'ok', round, state, isScanning ? 'SCANNING' : '', trace);
    if (isBad) {
      await page.screenshot({ path: `/tmp/a2-${seed}.png` });
      log('shot', `/tmp/a2-${seed}.png`);
      await page.goto(new URL('/', page.url()).href);
    }
    bluetooth.length = 0;
  }
});
