/*
 * Plays faults and power cuts on a simulated PV210 and writes out how the app responds, for a
 * person to read. The one assertion is that a print gets under way; later outcomes are logged, and
 * tell turns a rejection into a line of text so that the steps after it still run. All cases share
 * one machine, so each has to leave its switches as a working printer has them.
 */
import { expect, test, vi } from 'vitest';
import type { FilmPrinterExt } from '@/exts/film/device/film-printer-ext';
import { startFilmPrinters } from './test-app';

const { phone, machineOf, startApp, prepare, reconnect } = await startFilmPrinters({ job: 8000 });
const machine = machineOf('PV210');
const after = (ms: number) => new Promise((r) => setTimeout(r, ms));
const stage = (ext: FilmPrinterExt) => ext.processManager.getProcessingState().stage;
/**
 * A snapshot for the log. Fields that are undefined vanish from the line, since JSON leaves them
 * out.
 */
const show = (ext: FilmPrinterExt) => ({
  stage: stage(ext), cur: ext.deviceInfo.curStatus, sub: ext.deviceInfo.subMode, busy: ext.deviceInfo.deviceBusyState?.busyDescription,
  last: ext.processManager.getProcessingState().lastError,
});
async function tell(name: string, run: () => Promise<unknown>) {
  // Both outcomes become a list of words, so tell itself does not reject. A call that resolves
  // with nothing is logged as a bare ok, because join turns undefined into an empty word.
  const r = await run().then((v) => ['ok', JSON.stringify(v)], (e) => ['FAILED', e?.message ?? JSON.stringify(e), e?.code]);
  process.stdout.write(`   ${name}: ${r.join(' ')}\n`);
}
/**
 * The order matters: prepare makes what startRipProcessForKws sends, and that call yields the task
 * which startProcess then starts.
 */
async function print(ext: FilmPrinterExt) {
  await prepare(ext);
  const { taskId } = (await ext.processManager.startRipProcessForKws())!;
  await ext.processManager.startProcess();
  await vi.waitFor(() => expect(stage(ext)).toBe('START_PROCESS'));
  return taskId;
}
const log = (...x: unknown[]) => process.stdout.write(`${x.map((v) => typeof v === 'string' ? v : JSON.stringify(v)).join(' ')}\n`);

test.each(['FILM_VALUE_LOW', 'INK_BOTTLE_VALUE_LOW', 'HEATER_FILM_FULL', 'roaster', 'HEATER_INVALID_CONNECTION', 'lidOpen', 'WORK_HEAD_ELEMENT_NOT_FOUND'])('%s in the middle', async (name) => {
  log('\n=====', name);
  const ext = await startApp('PV210');
  Object.assign(ext.appContext, { instanceId: ext.instanceId });
  const alarms = vi.spyOn(ext, 'onReceiveError');
  const toasts = vi.spyOn(ext, 'showToast');
  await print(ext);
  // For the roaster the fault is that the switch is off, for the others that it is on. So lidOpen
  // is set to true and roaster to false, and !bad mends either.
  const bad = name !== 'roaster';
  machine.setSwitches({ [name]: bad } as never);
  await after(300);
  log('alarms', alarms.mock.calls.map(([a]) => (a as any).msg), 'toasts', toasts.mock.calls.map((c) => c[1]), show(ext));
  // Both are tried while the fault lasts; the next start comes right after the mending, to compare
  // the answers.
  await tell('pause', () => ext.processManager.pauseProcessing());
  await tell('start', () => ext.processManager.startProcess());
  machine.setSwitches({ [name]: !bad } as never);
  await tell('start after mend', () => ext.processManager.startProcess());
  await after(300);
  log(show(ext));
  // The same fault returns, now to see whether a print can be cancelled during it.
  machine.setSwitches({ [name]: bad } as never);
  await after(100);
  await tell('cancel while bad', () => ext.processManager.cancelProcessing());
  await after(300);
  log(show(ext));
  // The next case gets the same machine, so the fault must not outlast this one.
  machine.setSwitches({ [name]: !bad } as never);
}, 30000);

test.each(['prepared', 'waiting', 'printing', 'paused'])('power cut when %s', async (at) => {
  log('\n===== power', at);
  const ext = await startApp('PV210');
  const toasts = vi.spyOn(ext, 'showToast');
  const warn = vi.spyOn(ext.message, 'warning');
  await prepare(ext);
  let taskId = '';
  if (at !== 'prepared') taskId = (await ext.processManager.startRipProcessForKws())!.taskId;
  // A paused print has to be started first, so that case passes through this step as well.
  if (at === 'printing' || at === 'paused') { await ext.processManager.startProcess(); await after(200); }
  if (at === 'paused') { await ext.processManager.pauseProcessing(); await after(200); }
  // The power goes and comes back within the callback, and a cancel is tried while the printer is
  // off.
  await reconnect(ext, async () => {
    machine.setSwitches({ power: false } as never);
    await after(200);
    log('away', show(ext));
    await tell('cancel while away', () => ext.processManager.cancelProcessing());
    machine.setSwitches({ power: true } as never);
    await after(200);
  });
  await after(1500);
  log('back', show(ext), 'toasts', toasts.mock.calls.map((c) => c[1]), warn.mock.calls.map((c) => c[0]));
  log('task', taskId && (await ext.taskController.getTaskDetail(taskId))?.currentStatus, (await ext.taskController.getDeviceTasks()).tasks.length);
  await tell('start at startup', () => ext.processManager.startProcess());
  await after(2500);
  // In this case nothing was sent before the cut. Sending it now shows whether the prepared print
  // outlived it, ahead of the final cancel.
  if (at === 'prepared') await tell('send', () => ext.processManager.startRipProcessForKws());
  await tell('cancel', () => ext.processManager.cancelProcessing());
  log('end', show(ext), (await ext.taskController.getDeviceTasks()).tasks.length);
}, 30000);
void phone;
