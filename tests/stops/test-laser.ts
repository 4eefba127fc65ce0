/*
 * Runs the app's laser code against simulated machines and registers the stop tests of each chosen
 * model. For each try, testStops calls connect, which builds a laser with stubbed phone files,
 * joins it to the machine through that try's `pass` and hands both back. After the stop,
 * activityOf judges the machine. The tries of a model share one machine, so close has to bring it
 * back to rest.
 */
import { IDBFactory } from 'fake-indexeddb';
import { beforeAll, beforeEach, describe, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { ProcessingTaskStore } from '@/ext-framework/contract/task-store';
import { BaseProcessManager } from '@/ext-framework/processing/process-manager/process-manager';
import type { SabloMaxDevice } from '@/exts/laser/device/sablo-max-device';
import { useFakePage } from '@/exts/laser/fake-laser';
import { startFastClock } from '@/sim/machines/fast-clock';
import type { Passage } from '@/sim/machines/join-extension';
import { laserLines } from '@/sim/machines/laser-lines';
import { createLaserOnPhone, joinLaser, type PhonePost } from '@/sim/machines/laser-phone';
import type { SimulatedMachine } from '@/sim/machines/simulated-machine';
import { startTestMachines } from '@/sim/machines/test-machines';
import { HEAD_MOVE, type Laser, type LaserWorks } from './laser-works';
import { partMachine } from './part-machine';
import { testStops } from './test-stops';

/** The highest power of the blue laser while it stands still. */
const POINTER = 10;

/**
 * Answers the first sign that the machine is not at rest, or undefined. After a pause the phases
 * paused and ready also count as rest, but mode, laser, bed light and flame alarm are still
 * checked.
 */
function activityOf({ configs, mode, ways }: SimulatedMachine, stop: string): string | undefined {
  const { front, back, blueLaser } = ways.shines!();
  const phase = ways.phase!();
  const isHeld = stop === 'pause' && (phase === 'paused' || phase === 'ready');
  if (phase !== 'idle' && !isHeld) return `it is ${phase}`;
  if (mode !== 'P_IDLE') return `it is in ${mode}`;
  if (Number(blueLaser) > POINTER) return 'its blue laser burns';
  if (!front && !back) return 'its bed is dark';
  return configs.flameAlarm ? undefined : 'its flame alarm is off';
}

/** Packs a program into the shortest possible archive. */
function packProgram(program: string): Uint8Array<ArrayBuffer> {
  // One header block and one data block of 512 bytes each, so a program may have at most 512
  // bytes. The size stands at offset 124 in octal: the 26 bytes of the job below become 32.
  const archive = Buffer.alloc(1024);
  archive.write('motion.gcode', 0);
  archive.write(program.length.toString(8), 124);
  archive.write(program, 512);
  return new Uint8Array(archive);
}
const job = packProgram('G90\nG0X10Y10\nG1X20Y20S500\n');

/** A laser whose phone has a job for it. */
function createLaser(Ext: unknown, pass: Passage): Laser {
  const post = async ({ url, content, onProgress }: PhonePost) => {
    // Through `pass` the upload counts as a request that does something: the user can stop at it,
    // and it is a fault if it is sent behind the stop.
    const answer = await pass({ name: 'uploadGcode', does: 'make' }, {}, async () => {
      onProgress?.(100);
      return (await fetch(url, { method: 'POST', body: content ?? job })).json();
    });
    // Also the answer of a machine that begins the job later.
    return { code: 0, ...(answer as object) };
  };
  const { ext } = createLaserOnPhone(Ext as typeof SabloMaxDevice, undefined, post);
  Object.assign(ext.programs, { sent: { folder: 'job/' } });
  let tasks = 1;
  Object.assign(ext.taskManager, { getTask: () => ({ id: `T${tasks}` }) });
  // watchPhone wraps only functions that are the helper's own properties, as these become here, so
  // the user can also stop at one of these calls.
  Object.assign(ext.fileHelper, {
    readBlob: async () => new Blob([job]),
    statFile: async () => ({ size: job.length, mtimeMs: 1 }),
    calculateMd5: async () => 'job',
    read2JSON: async () => ({}),
    writeJSON: async () => undefined,
    exists: async (path: string) => /background\.jpg|border\.gcode/.test(path),
  });
  Object.assign(ext.zqm, { genBorderGCode: async () => ({ code: 0 }) });
  // getTask reads the counter at the time of its call, so the laser has task T1 at first, and T2
  // after one call of this.
  vi.spyOn(ext, 'genTaskIdApp').mockImplementation(async () => {
    tasks++;
  });
  vi.spyOn(ext.processor, 'createTarFile').mockResolvedValue();
  return ext as Laser;
}

/** Tests all works on each of the models. */
export async function testLasers(name: string, models: readonly string[], works: LaserWorks): Promise<void> {
  // Jobs and frames last ten minutes unless STOP_JOBS says otherwise, so what still runs shortly
  // after a stop has not just failed to end by itself.
  const machines = await startTestMachines({ job: 600_000, frame: 600_000, done: 20, headMove: HEAD_MOVE });
  useFakePage({ isNative: true });
  beforeAll(() => startFastClock(20));
  beforeEach(() => {
    for (const level of ['debug', 'log', 'warn', 'error'] as const)
      vi.spyOn(console, level).mockReturnValue();
    BaseProcessManager.setTaskStore(new ProcessingTaskStore(new IDBFactory()));
  });

  describe.each(laserLines.filter((line) => models.includes(line.name)))('$name', ({ sn, Ext }) => {
    const machine = machines.machineOf(sn);
    testStops<Laser>(name, {
      async connect(pass) {
        const ext = createLaser(Ext, pass);
        const part = await joinLaser(ext, machine, pass);
        // Waits for the requests of the connection, which don't belong to the work.
        await sleep(1000);
        return {
          ext,
          machine,
          async close() {
            await partMachine(ext, machine, part);
            // The next try gets the same machine, and activityOf would blame it for a mode or an
            // alarm left over from this one.
            machine.setMode('P_IDLE');
            machine.configs.flameAlarm = true;
          },
        };
      },
      works,
      activityOf,
    });
  });
}
