/*
 * Checks that orders given by url reach the right one of two connected printers. The getters for
 * the active extension and for the list of extensions are shared by the whole module, so each test
 * sets them before it dispatches. The first table names a running task; the second cancels a print
 * that has no task yet.
 */
import { expect, test, vi } from 'vitest';
import type { Ext } from '@/ext-framework/contract/ext';
import { setExtGetter, setExtsGetter } from '@/main/device-src-bridge/core/device-access';
import { dispatch } from '@/main/device-src-bridge/core/dispatch';
import { registerPmEndpoints, registerPrinterEndpoints } from '@/main/device-src-bridge/groups/families';
import { preparePrints } from './prepared-print';
import { startTestPrinter } from './test-printer';

/**
 * The long job keeps the print from ending by itself before the order arrives.
 */
const printer = await startTestPrinter({ job: 600_000 });
/**
 * Both calls register hooks for this file, so only the first one starts the fast clock.
 */
const otherPrinter = await startTestPrinter({ isFast: false });
const { connectPrepared, states } = preparePrints(printer);
registerPrinterEndpoints();
registerPmEndpoints();

test.each([
  ['pv/cancelProcessing', []],
  ['pv/cancelUploadRipSource', []],
  ['pv/pauseProcessing', ['PAUSED']],
  ['pm/cancelProcessing', []],
])('%s reaches the printer whose task it names, not the active one', async (url, expected) => {
  const { ext } = await connectPrepared();
  const { ext: active } = await otherPrinter.connect();
  // With the other printer active, an order that ignored the task id would leave this one at
  // PRINTING.
  setExtGetter(() => active as Ext);
  setExtsGetter(() => [active, ext] as Ext[]);
  const { taskId } = await ext.processManager.startTask();
  await vi.waitFor(async () => expect(await states()).toEqual(['PRINTING']));
  expect(JSON.parse(await dispatch(url, { id: taskId, taskId }))).toMatchObject({ code: 'SUCCESS' });
  expect(await states()).toEqual(expected);
});

test.each([
  ['pv/cancelProcessing', {}],
  ['pm/cancelProcessing', {}],
  ['pm/cancelUploadGCode', undefined],
  ['pv/cancelUploadRipSource', { taskId: '' }],
])('%s reaches the printer whose print is still being checked', async (url, payload) => {
  const { ext } = await connectPrepared();
  const { ext: active } = await otherPrinter.connect();
  setExtsGetter(() => [active, ext] as Ext[]);
  // This printer is active only until its check begins. The check then makes the other one active,
  // as if the user had switched machines meanwhile.
  setExtGetter(() => ext as Ext);
  let cancelled: Promise<string> | undefined;
  const startPrintingCheck = async () => {
    setExtGetter(() => active as Ext);
    // The promise is kept rather than awaited, so that the check goes on to create its task while
    // the cancelling is under way. The start must still end with CANCEL.
    cancelled = dispatch(url, payload);
    return ext.taskQueue.createTask('RIP_DEVICE');
  };
  Object.assign(ext, { startPrintingCheck });
  const start = JSON.parse(await dispatch('pm/startTask', { params: {} }));
  expect(start.data).toMatchObject({ code: -1, msg: 'CANCEL' });
  expect(JSON.parse(await cancelled!)).toMatchObject({ code: 'SUCCESS' });
});
