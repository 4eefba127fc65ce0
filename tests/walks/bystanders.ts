/*
 * Changes the simulated machine from outside the app, as a second phone or somebody standing
 * beside it would. Changes to jobs, firmware burning and the flame go through the witness's
 * byHand. The methods do nothing where the machine's state does not permit the act, so a random
 * walk may call them at any time.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { SimulatedMachine } from '@/sim/machines/simulated-machine';
import type { Witness } from './witness';

/** Another phone, and a person at the machine. */
export class Bystanders {
  constructor(
    private readonly machine: SimulatedMachine,
    private readonly witness: Witness,
  ) {}

  private get isAway(): boolean {
    return this.machine.firmware.isBurning || !this.machine.switches.power;
  }

  finishJob(): void {
    const { job } = this.machine;
    // A paused or merely prepared job is left as it is.
    if (job.phase === 'running') this.witness.byHand(() => job.finish());
  }

  giveJob(): void {
    const { machine } = this;
    if (machine.job.isBusy || this.isAway) return;
    // One task id goes into the settings, the notice and the job, so that all three name the same
    // foreign task.
    const taskId = this.witness.nextOthersTask();
    this.witness.byHand(() => {
      machine.program = { motion: '' };
      machine.configs.taskId = taskId;
      machine.notice('DEVICE_CONFIG', 'VALUE_CHANGE', { taskId });
      machine.job.prepare({ kind: 'processing', taskId });
    });
  }

  startJob(): void {
    this.giveJob();
    const { job, obstacle } = this.machine;
    // If a job was already there, giveJob has changed nothing, and a job that was ready before is
    // started instead.
    if (job.phase === 'ready' && !obstacle) this.witness.byHand(() => job.start());
  }

  async giveFirmware(): Promise<void> {
    const { machine } = this;
    const { job, firmware } = machine;
    if (job.isBusy || this.isAway) return;
    // Each walk begins with the same firmware.
    machine.setSwitches({ newFirmware: true, keepsOldFirmware: true });
    await mkdir(dirname(firmware.packagePath), { recursive: true });
    await writeFile(firmware.packagePath, firmware.offers[0]!.content);
    // Writing the file takes time in which a job may have begun, so the check from above is
    // repeated.
    if (!job.isBusy)
      await this.witness.byHand(() => {
        firmware.prepare();
        // The first phone may have begun something meanwhile.
        return firmware.burn().catch(() => undefined);
      });
  }

  setFire(): void {
    this.witness.byHand(() => {
      // The flame goes on and out again within one act, so no later step has to put it out.
      for (const flame of [true, false]) this.machine.setSwitches({ flame } as object);
    });
  }
}
