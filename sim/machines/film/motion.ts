import { MachineRefusal } from '../request';

/** Where the carriage's way ends, and how much of it takes a second, in the printer's own units. */
const END = 600;
const SPEED = 60;

/** The carriage goes on until it is stopped, or at the end of its way. */
export function createCarriage() {
  let from = 120;
  let move: { dir: number; since: number } | undefined;

  const position = () => {
    const way = move ? (move.dir * SPEED * (Date.now() - move.since)) / 1000 : 0;
    return Math.min(Math.max(from + way, 0), END);
  };
  function stop(): object {
    from = position();
    move = undefined;
    return {};
  }
  return {
    stop,
    position: () => ({ X: Math.round(position()), Y: 0 }),
    go({ axis, dir }: { axis?: string; dir?: number }): object {
      // Film and powder leave nothing to look at.
      if (axis?.toLowerCase() !== 'x') return {};
      if (dir !== 1 && dir !== -1) throw new MachineRefusal(400, 'no direction');
      stop();
      move = { dir, since: Date.now() };
      return {};
    },
  };
}
