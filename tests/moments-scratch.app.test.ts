/*
 * Prints a timeline of what a UV printer does when a print is cancelled 0, 30 or 300 ms after it
 * was ordered. It expects nothing of the result: commands, phases and answers go to stderr, each
 * with the milliseconds since the start.
 */
import { test } from 'vitest';
import { setTimeout as sleep } from 'node:timers/promises';
import { SN, startUvPrints } from './harness/uv-prints';

const { call, ask, connect, printer, prepare } = await startUvPrints();
test('x', { timeout: 100_000, retry: 0 }, async () => {
  await connect(SN);
  const t0 = Date.now();
  const log = (s: string) => process.stderr.write(`TL ${Date.now() - t0} ${s}\n`);
  printer.on('command', (r: any) => log(`cmd ${r.method} ${r.path} ${JSON.stringify(r.params)} ${JSON.stringify(r.data)}`.slice(0, 160)));
  let last = '';
  // The phase is polled, so one shorter than 5 ms may be missed.
  const timer = setInterval(() => { const p = printer.ways.phase!(); if (p !== last) log(`phase ${(last = p)}`); }, 5);
  for (const wait of [0, 30, 300]) {
    log(`---- ${wait}`);
    // Not awaited, so the cancel below can overtake the start.
    const started = prepare('UV_PRINT').then(() => ask('pm/startTask', { params: { headProtectAction: 'skip' } }));
    await sleep(wait);
    const answer = await ask('pm/cancelProcessing', {});
    log(`cancel answered ${JSON.stringify(answer)}`);
    started.then((a) => log(`start answered ${JSON.stringify(a)}`), (e) => log(`start failed ${e.message}`.slice(0, 200)));
    await sleep(4000);
    // Cancels again whatever has started after the first cancel, before the next round.
    await ask('pm/cancelProcessing', {});
    await sleep(1000);
  }
  clearInterval(timer);
});
