import { sleep } from '@/common/timing';
import { beginRest } from '@/sim/machines/join-extension';
import type { Machine } from '@/sim/machines/machine';
import type { Witness } from './witness';

/** Makes the machine report between two steps of its job that it is idle, as it does at the job's end. */
export class StepRests {
  private goOn?: () => void;

  constructor(
    private readonly machine: Machine,
    private readonly witness: Witness,
  ) {}

  async begin(ms: number): Promise<void> {
    const { machine, witness } = this;
    const { phase, current } = machine.job;
    // After an update the machine restarts, and has no next step.
    if (phase !== 'running' || current!.kind === 'frame' || machine.firmware.isBurning) return;
    witness.tell('machine: rests between two steps');
    const endRest = beginRest(machine);
    const goOn = () => {
      this.goOn = undefined;
      endRest();
      if (machine.job.phase !== 'running') return;
      witness.noteNextStep();
      const { taskId } = current!;
      machine.notice('STATUS_CONTROLLER', 'WORK_STARTED', machine.ways.workInfo?.(current!) ?? { taskId });
    };
    this.goOn = goOn;
    await sleep(ms);
    if (this.goOn === goOn) goOn();
  }

  /** Somebody does something at the machine: that ends its rest. */
  end(): void {
    this.goOn?.();
  }
}
