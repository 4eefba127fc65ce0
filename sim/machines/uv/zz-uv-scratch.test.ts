/*
 * Runs four works of the printer extension against the simulated printer and injects a fault at
 * different moments of each. Every case writes one line to a log: how the work ended, how long it
 * took, whether the head still moved afterwards and whether the same work succeeds when repeated
 * without the fault. The outcomes are only recorded; the expectations merely wait until the
 * printer is idle. All cases share one machine, so each has to bring it back to idle for the next.
 */
import { writeFileSync, appendFileSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import type { Ext } from '@/exts/PV220';
import { nozzleAssetZipName } from '@/exts/PV220/model/nozzle-assets';
import { after, startTestPrinter } from './test-printer';

const { machine, turn, connect, watchHead } = await startTestPrinter();
type Printer = InstanceType<typeof Ext>;
const LOG = '/tmp/uv-faults.log';
// Empties the log, as say only appends to it.
writeFileSync(LOG, '');
const say = (...v: unknown[]) => appendFileSync(LOG, `${v.map((x) => (typeof x === 'string' ? x : JSON.stringify(x))).join(' ')}\n`);
const openDoors = { plate: 1, frontDoorOpen: true, rearDoorOpen: true };
const calibrations: Record<string, any> = {
  initial: { switches: { newFromBox: true, plate: 2 }, messages: 'ext:initCali', field: 'phase',
    steps: ['opticalPath', 'hdr', 'basePlateLeveling', 'printPlaneHeight'],
    start: (e: Printer) => e.initCalibration.startCalibration(), retry: (e: Printer) => e.initCalibration.retryCalibration() },
  alignment: { switches: openDoors, messages: 'ext:scanAlign', field: 'step', steps: ['printheadY', 'smallBoard', 'largeBoard'],
    start: (e: Printer) => e.scanAlign.startCalibration(), retry: (e: Printer) => e.scanAlign.retryCalibration() },
  print: { switches: openDoors, messages: 'ext:printCali', field: 'phase', steps: ['homing', 'cleaning', 'measuring', 'printing'],
    start: (e: Printer) => e.printCali.start(), retry: (e: Printer) => e.printCali.start() },
};
/**
 * Stands in for any writing method of the file helper and rejects as Node does on a full disk,
 * with the code on the error.
 */
const full = async () => { throw Object.assign(new Error('ENOSPC: no space left on device'), { code: 'ENOSPC' }); };
const gone = async () => { throw Object.assign(new Error('ENOENT: no such file'), { code: 'ENOENT' }); };
const faults = ['power', 'full', 'gone', 'printerFull'] as const;



const steps = ['prepare', 'measure', 'scanning', 'processing', 'x'];
/**
 * Each work has the switches it needs and a function that starts it. For apply, the result message
 * is awaited from before the request, so that a quick one isn't missed; if the printer doesn't
 * accept, its answer is the outcome instead.
 */
const works: Record<string, any> = {
  scan: { switches: { plate: 1 }, run: (e: any) => e.setBackgroundImg() },
  scanSmall: { switches: { plate: 2 }, run: (e: any) => e.setBackgroundImg() },
  nozzle: { switches: { plate: 2 }, run: (e: any) => e.nozzleInspection({ head: 1, plate: 'small' }) },
  apply: { switches: { ...openDoors }, run: async (e: any, next: any) => { const r = next('ext:printCali:result'); const a = await e.printCali.apply(3, -10); return a.accepted ? r : a; } },
};
/**
 * A pattern for the joined row, so "scan full" picks both scan works with that fault at all
 * delays, and "^scan full" only the first.
 */
const only = process.env.ONLY;
/**
 * Without a fault the delay makes no difference, so one row is enough; each fault gets all seven.
 * That makes 1 + 4 × 7 = 29 rows for a work and 116 in all.
 */
const rows = Object.keys(works).flatMap((w) => ['none', ...faults].flatMap((f) => [0, 300, 1500, 4000, 7000, 11000, 16000].slice(0, f === 'none' ? 1 : 7).map((ms) => [w, f, ms])));
test.each(rows.filter((r) => !only || r.join(' ').match(only)))('%s %s %s', async (name, fault, ms) => {
  const { switches, run } = works[name as string];
  await vi.waitFor(() => expect(machine.ways.phase?.()).toBe('idle'));
  vi.stubGlobal('KWS', {});
  const { ext, join, next } = await connect(switches);
  // Puts a small dummy file in place for every combination of two heads, two folders and two
  // plates, eight in all. The large plate goes by dtg in the file names.
  for (const h of [1, 2]) for (const gl of ['nozzle-inspection', 'nozzle-inspection-gratingless']) for (const pl of ['small', 'large']) await (ext.fileHelper as any).writeData(`${ext.basePath}/${gl}/${nozzleAssetZipName(ext.deviceInfo.sku, h as any, (pl === 'large' ? 'dtg' : pl) as any)}`, new Uint8Array(9));
  await vi.waitFor(() => expect(machine.ways.phase?.()).toBe('idle'));
  if (process.env.LOGS) { vi.spyOn(ext, 'logError').mockImplementation((...v: unknown[]) => say('  E', ...v.map((x) => x instanceof Error ? x.message : x as string))); vi.spyOn(ext, 'logWarn').mockImplementation((...v: unknown[]) => say('  W', ...v.map((x) => x instanceof Error ? x.message : x as string))); }
  const moves = watchHead();
  const seen: string[] = [];
  // Forgets the messages of the connecting, so that the last message found below belongs to this
  // work.
  vi.mocked(ext.emitExtMsg).mock.calls.length = 0;
  const from = Date.now();
  // Not awaited, because the fault has to strike while the work runs. Failures become values, so
  // an early one is no unhandled rejection.
  const outcome = run(ext, next).then((r: unknown) => ({ r }), (e: unknown) => ({ failed: e instanceof Error ? `${e.name}: ${e.message}` : e }));
  await after(ms as number);
  // Copies of the methods from before the fault, assigned back ahead of the repetition.
  const fh = ext.fileHelper as any; const saved = { ...fh };
  const apis = ext.apis as any; const savedApis = { ...apis };
  if (fault === 'power') { turn({ power: false }); ext.emit('disconnect'); ext.onDisconnect(); }
  if (fault === 'full') Object.assign(fh, { writeData: full, writeJson: full, copy: full });
  if (fault === 'gone') Object.assign(fh, { read2Buffer: gone, exists: async () => false });
  // The printer refuses uploads with a plain object instead of an Error, so the extension's
  // handling of such answers is covered too.
  if (fault === 'printerFull') for (const k of Object.keys(apis)) if (/^update.*CaliFile|processingUpload/.test(k)) apis[k] = async () => { throw { code: 507, message: 'no space' }; };
  // A work that never settles would otherwise hold the test until its timeout and leave no line in
  // the log.
  const result = await Promise.race([outcome, after(400_000).then(() => 'STUCK')]);
  const took = Date.now() - from;
  const last = vi.mocked(ext.emitExtMsg).mock.calls.filter(([t]) => /cisScan|printCali/.test(t)).at(-1);
  await after(5000);
  // The first wait lets the movements run out. Emptying the same array then leaves only those of
  // the second wait, so a number above 0 means that the head went on after the end.
  moves.length = 0;
  await after(5000);
  const left = moves.length;
  const phase = machine.ways.phase?.();
  Object.assign(fh, saved); Object.assign(apis, savedApis);
  // The phase was read before this, so the log shows the state that the fault left behind. The
  // repetition needs a printer that has started up and is joined again.
  if (fault === 'power') { turn({ power: true }); await vi.waitFor(() => expect(machine.ways.phase?.()).toBe('idle')); await join(); }
  await after(3000);
  // A failure here is logged like a result and doesn't fail the test.
  const redo = fault === 'none' ? '' : await run(ext, next).then((r: unknown) => r, (e: unknown) => ({ failed: String((e as any).message ?? e) }));
  say(name as string, fault as string, ms, took, '->', JSON.stringify(result).slice(0, 300), last?.[1] ?? '', '| phase', phase ?? 'none', '| moves', left, '| again', JSON.stringify(redo).slice(0, 150));
}, 60000);
