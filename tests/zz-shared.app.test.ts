import { setTimeout as sleep } from 'node:timers/promises';
import { test } from 'vitest';
import { startNativeScreens } from './harness/native-screens';

const { page, errors, connect, isReady } = await startNativeScreens({ speed: 3 });
const log = (...line: unknown[]) => console.log('##', ...line.map((x) => (typeof x === 'string' ? x : JSON.stringify(x))));
const snap = () => page.evaluate(() => {
  const out: string[] = [];
  const walk = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  while (walk.nextNode()) { const t = walk.currentNode.textContent!.trim(); const p = walk.currentNode.parentElement; if (t && p && !['STYLE', 'SCRIPT'].includes(p.tagName) && p.checkVisibility()) out.push(t); }
  for (const e of document.querySelectorAll('[aria-label],[placeholder],img,[title]')) if (e.checkVisibility()) for (const a of ['aria-label', 'placeholder', 'title', 'src', 'alt']) { const v = e.getAttribute(a); if (v) out.push(`${a}=${v.length > 100 ? v.length + v.slice(-60) : v}`); }
  return out;
});
const diff = (a: string[], b: string[]) => ({ stale: a.filter((x) => !b.includes(x)), fresh: b.filter((x) => !a.includes(x)) });
const go = async (hash: string) => { await page.evaluate((h) => { location.hash = h; }, hash); await sleep(800); };
const lang = (l: string) => page.evaluate((x) => KWS.kwsExtService.switchLanguage(x), l);

const sns = ['LR320SIM0001', 'LR390SIM0090', 'HN690SIM0020', 'CM420SIM0042', 'PV210SIM0030', 'PV220SIM0022', 'EW550SIM0010'];
const en: Record<string, string[]> = {};
test.each(sns)('%s', { timeout: 200_000 }, async (sn) => {
  await lang('en');
  await page.emulateMedia({ colorScheme: 'light' });
  if (sn.startsWith('EW')) { await page.evaluate(async () => { await KWS.kwsExtService.scanDevice(); await new Promise((r) => setTimeout(r, 2000)); const d = QO.onlineDeviceManager.allDevices.find((x: any) => x.sn === 'EW550SIM0010'); await KWS.kwsExtService.connectExt(d as never); }); }
  else await connect(sn);
  const open = async (at: number) => { await go('#/deviceManage'); await go('#/deviceSetting'); const b = page.locator('button:visible, .ovd-cell--clickable:visible'); await b.nth(at).click({ timeout: 3000 }); await sleep(1200); };
  await go('#/deviceManage'); await go('#/deviceSetting');
  const b = page.locator('button:visible, .ovd-cell--clickable:visible');
  const names = await b.allInnerTexts();
  log(sn, names);
  for (const [at, name] of names.entries()) {
    if (!name.trim() || /Remove|Back|Refresh/.test(name)) continue;
    try {
      await lang('en'); await page.emulateMedia({ colorScheme: 'light' });
      await open(at);
      await lang('de'); await page.emulateMedia({ colorScheme: 'dark' }); await sleep(800);
      const live = await snap();
      await page.evaluate(() => history.back()); await sleep(300);
      await open(at);
      log(sn, name, diff(live, await snap()), live.length);
    } catch (error) { log(sn, name, String(error).slice(0, 200)); }
    await page.evaluate(() => history.back()); await sleep(300);
  }
  log(errors as any);
});
