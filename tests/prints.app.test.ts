/*
 * Runs the app's page and a development page on the same simulated phone, so that a job started in
 * one can be looked at and offered controls for in the other. The machine is connected through the
 * app's page first, as the development page then sends to it.
 */
import { expect, test } from 'vitest';
import { startNativeScreens } from './harness/native-screens';
import { openPage } from './harness/page';

const { phone, page, errors, machineOf, connect } = await startNativeScreens({ speed: 20 });
const { page: prints } = await openPage(phone.address);
await prints.goto(new URL('dev/prints/index.html', prints.url()).href);

/**
 * Only the hash changes, so the page isn't loaded again and keeps its connection.
 */
const openJobPage = () =>
  page.evaluate(() => {
    location.hash = '#/device-process-debug';
  });

test.each([
  { sn: 'PV230SIM0031', name: 'PV230', offered: ['预估时长', '开始', '暂停', '取消', '取消上传'] },
  {
    sn: 'PV220SIM0022',
    name: 'PV220',
    offered: ['上传GCode', '预估时长', '暂停', '取消', '取消上传', '上传设计'],
  },
  { sn: 'LR350SIM0009', name: 'Sablo Mini', offered: ['预估时长', '暂停', '取消', '取消上传'] },
])('$sn prints what the development page sends it, and the job page offers what it can', async (row) => {
  const { ways, job } = machineOf(row.sn);
  await connect(row.sn);
  await prints.getByRole('button', { name: 'Start a job' }).click();
  await prints.getByText(`${row.name} · START_PROCESS`, { exact: true }).waitFor();

  await openJobPage();
  const offered = page.getByRole('toolbar').locator('button:enabled');
  await expect.poll(() => offered.allInnerTexts()).toEqual(row.offered);

  await prints.getByRole('button', { name: 'Cancel' }).click();
  // Some machines report their phase through ways, the others through their job.
  await expect.poll(() => ways.phase?.() ?? job.phase).toBe('idle');
  expect(errors).toEqual([]);
});

test('a cancel right after the upload keeps the job from the machine', async () => {
  await connect('LR360SIM0004');
  await openJobPage();
  const toolbar = page.getByRole('toolbar');
  await toolbar.getByRole('button', { name: '上传设计' }).and(page.locator(':enabled')).waitFor();
  // Both clicks happen in one run of script in the page. Separate clicks from the test would give
  // the upload time to go on.
  await toolbar.evaluate((bar) => {
    const buttons = [...bar.querySelectorAll('button')];
    for (const text of ['上传GCode', '取消']) buttons.find((it) => it.textContent?.trim() === text)!.click();
  });
  await expect.poll(() => page.locator('.call-log').textContent()).toContain('异常');
  expect(machineOf('LR360SIM0004').job.phase).toBe('idle');
  expect(errors).toEqual([]);
});
