/*
 * Repeats clearing and connecting for each of six devices and logs the numbers of listeners,
 * timers and DOM nodes and the heap size before and after twelve rounds. The figures are there to
 * be read; no limit is asserted. The timer wrappers have to be registered before the reload,
 * because an init script runs only in documents loaded after it.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { test } from 'vitest';
import { startNativeScreens } from './harness/native-screens';
const { page, call, connect, isReady } = await startNativeScreens({ speed: 5 });
const log = (...line: unknown[]) => console.log('##', ...line.map((x) => (typeof x === 'string' ? x : JSON.stringify(x))));
await page.addInitScript(() => {
  const timers = new Set<number>();
  (globalThis as any).zzTimers = timers;
  const set = globalThis.setTimeout, clear = globalThis.clearTimeout, si = globalThis.setInterval, ci = globalThis.clearInterval;
  // A timeout leaves the set when it fires, so the set holds pending ones; an interval stays until
  // it is cleared.
  (globalThis as any).setTimeout = (f: any, ms?: number, ...a: any[]) => { const id = set(() => { timers.delete(id); if (typeof f === 'function') f(...a); }, ms) as any; timers.add(id); return id; };
  (globalThis as any).clearTimeout = (id: any) => { timers.delete(id); clear(id); };
  (globalThis as any).setInterval = (...a: any[]) => { const id = (si as any)(...a); timers.add(id); return id; };
  (globalThis as any).clearInterval = (id: any) => { timers.delete(id); ci(id); };
});
await page.reload(); await isReady();
const devTools = await page.context().newCDPSession(page);
await devTools.send('Performance.enable');
const count = async () => {
  const looks: any[] = [];
  for (let i = 0; i < 8; i++) {
    await sleep(250);
    // Objects kept by the console and uncollected garbage would otherwise count as memory in use.
    await devTools.send('Runtime.discardConsoleEntries');
    await devTools.send('HeapProfiler.collectGarbage');
    const { metrics } = await devTools.send('Performance.getMetrics');
    const m = (n: string) => metrics.find(({ name }) => name === n)!.value;
    // The heap is in megabytes with one decimal: 12,345,678 bytes give 12.3.
    looks.push([await page.evaluate(() => { const e = KWS.kwsExtService.ext() as any; return e ? e.eventNames().flatMap((n: any) => e.listeners(n)).length : 0; }), await page.evaluate(() => (globalThis as any).zzTimers.size), m('JSEventListeners'), Math.round(m('JSHeapUsedSize') / 1e5) / 10, m('Nodes')]);
  }
  // Takes the lowest of the eight looks for each figure by itself, which drops short peaks.
  return looks.reduce((a, b) => a.map((x: number, i: number) => Math.min(x, b[i])));
};
test.each(['LR320SIM0001', 'LR310SIM0008', 'HN690SIM0020', 'CM420SIM0042', 'PV210SIM0030', 'PV220SIM0022'])('%s', { timeout: 120_000 }, async (sn) => {
  const cycle = async () => { await call('clearDevice'); await sleep(100); await connect(sn); await sleep(300); };
  // Three connections come before the first count, so that what is set up once is not taken for
  // growth.
  await connect(sn); await cycle(); await cycle();
  const before = await count();
  for (let i = 0; i < 12; i++) await cycle();
  log(sn, 'listeners timers js heap nodes', before, await count());
});
