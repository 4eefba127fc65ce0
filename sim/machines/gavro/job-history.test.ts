/*
 * Checks that a job repeated from the history keeps its own settings and is held against later
 * measurements. The app's extension runs for real against a simulated machine, with a test phone
 * for its files and a clock that runs faster. Each test connects anew, but the machine is shared,
 * so its switches carry over from one test to the next.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { startFastClock } from '../fast-clock';
import { linkApp } from '../join-extension';
import { startTestMachines } from '../test-machines';
import { createGavroPhone } from './test-phone';

/**
 * Positions of the heads in gavroHeads.
 */
const HEADS = { laser: 1, inkjet: 5 };

const machine = (await startTestMachines()).machineOf('CM420SIM0042');
const folder = await mkdtemp(join(tmpdir(), 'gavro-'));
afterAll(() => rm(folder, { recursive: true }));
const { writeJob, createExt } = createGavroPhone(folder);
beforeAll(() => startFastClock(10));
beforeEach(() => {
  vi.stubGlobal('localStorage', { getItem: () => null, setItem: () => undefined });
  vi.stubGlobal('KWS', {});
  return () => vi.unstubAllGlobals();
});

async function connect() {
  const ext = createExt();
  const link = linkApp(ext as never, machine);
  await link.findLink();
  onTestFinished(() => link.close());
  return ext;
}

test.each([
  { head: 'laser', type: 'VECTOR_ENGRAVING' },
  { head: 'inkjet', type: 'INK_PRINT' },
] as const)(
  'after a job of the $head head, a cut from the history is sent with its own fan',
  async ({ head, type }) => {
    const ext = await connect();
    const putIn = async (module: number, kind: RegExp) => {
      machine.setSwitches({ module } as object);
      // Waits until the extension itself sees the new head, since the machine first answers that
      // it is still recognising it.
      await vi.waitFor(async () => expect((await ext.getLaserHeadInfo()).type).toMatch(kind), 5000);
    };
    const send = async () => {
      const order = vi.spyOn(ext.apis!, 'uploadGcodeParameter');
      await ext.processManager.uploadGCode();
      // Ends the job just prepared, so that the next upload finds the machine free.
      await ext.processManager.cancelProcessing();
      return order.mock.lastCall![0]!.data as { taskID: string; smokeFanSpeed?: number };
    };
    await writeJob();
    await putIn(HEADS.laser, /LASER/);
    ext.syncProcessingTypes(['VECTOR_CUTTING']);
    const { taskID } = await send();
    await putIn(HEADS[head], /LASER|PRINT/);
    ext.syncProcessingTypes([type]);
    await send();
    await putIn(HEADS.laser, /LASER/);
    await ext.processing.copyProcessSource(taskID);
    // The cut must bring the cutting fan's speed, 800 by default, and not the value of the job
    // sent in between.
    expect(await send()).toMatchObject({ smokeFanSpeed: machine.configs.smokeFanCuttingSpeed });
  },
);

test.each([
  { piece: 'a piece of unknown height', answer: 'allowed' },
  { piece: 'paper, which measures 0 mm', before: 0, answer: 'device.cm420.measuredSince' },
])('a job for $piece, run again on a thick one measured since: $answer', async ({ before, answer }) => {
  const ext = await connect();
  await writeJob();
  const measure = async (thickness: number) => {
    machine.setSwitches({ thickness } as object);
    expect(await ext.accurateMeasure()).toMatchObject({ thickness });
  };
  const send = async () => {
    await ext.processManager.uploadGCode();
    await ext.processManager.cancelProcessing();
    return 'allowed';
  };
  // A plain truth test would skip the paper, whose 0 mm is a real measurement.
  if (before !== undefined) await measure(before);
  await send();
  await measure(20);
  await ext.processing.repeatProcess();
  // A refusal becomes the text of its toast, so both outcomes compare as strings.
  expect(await send().catch((error) => error.toast.text)).toBe(answer);
});
