import { setTimeout as sleep } from 'node:timers/promises';
import { beforeAll, describe, expect, test } from 'vitest';
import { startNativeScreens } from './harness/native-screens';
import { sleepPage } from './harness/page-clock';

// The phone sleeps in the middle of things: what runs goes on, nothing begins by itself, and a cancel wins.

const { page, errors, machineOf, ask, call, pushes, lastPush, connect } = await startNativeScreens({
  speed: 20,
});

const PROGRAM = 'G90\nG0X10Y10\nG1X60Y10S400F6000\n';
const job = { autoStart: 1, ignoreKeys: ['flammability'] };
const stage = async () => (await call<{ stage: string }>('pm/getProcessingState')).stage;

describe.each(['LR320SIM0001', 'LR320SIM0002', 'LR360SIM0004', 'CM420SIM0042', 'HN690SIM0020'])(
  '%s',
  (sn) => {
    const machine = machineOf(sn);
    const turn = async (switches: object) => {
      machine.setSwitches(switches);
      await machine.ready;
    };
    const sleepFor = async (seconds: number, realMs?: number) => {
      // In a longer sleep the machine gives the phone up.
      const isCut = seconds > 60;
      if (isCut) await turn({ lan: false, cloud: false });
      await sleepPage(page, seconds * 1000, realMs);
      if (isCut) await turn({ lan: true, cloud: true });
    };
    const begin = async () => {
      machine.job.stop();
      await connect(sn);
      await page.evaluate((text) => QoApi.fileHelper.writeData('task/gcode.txt', text), PROGRAM);
      machine.times.job = 60_000;
      await expect.poll(stage).not.toBe('START_PROCESS');
    };

    test.each([20, 45, 100])('a job that has just been started goes on after %i s', async (seconds) => {
      await begin();
      await turn({ answerDelay: 100 });
      const uploaded = ask('uploadGCodeWithCheck', job);
      await expect.poll(() => machine.job.phase, { interval: 5 }).toBe('running');
      await sleepFor(seconds);
      console.log(sn, seconds, await uploaded);
      await turn({ answerDelay: 0 });
      await expect.poll(stage).toBe('START_PROCESS');
      await sleep(500);
      expect(machine.job.phase).toBe('running');
      expect(errors).toEqual([]);
    });
  },
);
