import type { Machine } from '@/sim/machines/machine';
import type { MachineRequest } from '@/sim/machines/request';
import type { Tap, Witness } from './witness';

/** Requests that move the head, on any machine. */
const MOVE = /absolute-move|control\/home|"action":"(goTo|go_to|relative_motion|auto_start)"/;
/** How long after the end of a tap an order may still belong to it. */
const NEWS_MS = 1000;
/** After this time, a user no longer expects his order to be carried out. */
const OLD_MS = 90_000;

/** Checks that the head moves only where somebody has just sent it. */
export class HeadWatch {
  constructor(
    private readonly machine: Machine,
    private readonly witness: Witness,
    private readonly taps: readonly Tap[],
  ) {
    machine.on('command', this.follow, this);
  }

  end(): void {
    this.machine.off('command', this.follow, this);
  }

  private follow({ path, data, params }: MachineRequest): void {
    const { taps, witness } = this;
    const order = `${path} ${JSON.stringify({ ...params, ...data })}`;
    if (!MOVE.test(order)) return;
    witness.tell(`machine: ${order}`);
    const sends = taps.filter(({ name }) => !/^(pause|cancel|stop|end frame)/.test(name));
    const isOpen = ({ end, ended, isLost }: Tap) => (!end && !isLost) || witness.time - ended < NEWS_MS;
    const open = sends.filter(isOpen);
    const stop = taps.findLast(({ name, end }) => name === 'stop head' && end === 'done');
    // This stop ends neither jobs nor frames, which also move the head.
    const isMeant = ({ name, at }: Tap) => at > stop!.at || /^(upload|frame)/.test(name);
    if (stop && !open.some(isMeant)) witness.fault('the head moves behind a stop that was told as done');
    else if (open.length === 0) witness.fault('the head moves, and nobody has sent it');
    else if (witness.time - witness.woken > NEWS_MS && open.every(({ clock }) => Date.now() - clock > OLD_MS))
      witness.fault('the head moves for an order of minutes ago');
  }
}
