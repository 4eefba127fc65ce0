import type { Machine } from '@/sim/machines/machine';
import type { MachineRequest } from '@/sim/machines/request';
import type { Tap, Witness } from './witness';

/** What sends the head elsewhere, in the words of all machines. */
const MOVE = /absolute-move|control\/home|"action":"(goTo|go_to|relative_motion|auto_start)"/;
/** So long after its end a tap may still be what an order is for. */
const NEWS_MS = 1000;
/** Nobody expects an order any more that he gave so long ago. */
const OLD_MS = 90_000;

/** The head goes where somebody has just sent it, and nowhere else. */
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
    // It ends neither jobs nor frames, which also send the head.
    const isMeant = ({ name, at }: Tap) => at > stop!.at || /^(upload|frame)/.test(name);
    if (stop && !open.some(isMeant)) witness.fault('the head moves behind a stop that was told as done');
    else if (open.length === 0) witness.fault('the head moves, and nobody has sent it');
    else if (witness.time - witness.woken > NEWS_MS && open.every(({ clock }) => Date.now() - clock > OLD_MS))
      witness.fault('the head moves for an order of minutes ago');
  }
}
