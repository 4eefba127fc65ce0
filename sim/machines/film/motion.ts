import { MachineRefusal } from '../request';

/** The end of the carriage's way and its speed per second, in the printer's own units. */
const END = 600;
const SPEED = 60;

/** The carriage goes on until it is stopped, or at the end of its way; film and powder as long as they have a speed. */
export function createCarriage(onChange: () => void) {
  const speeds = new Map<string, number>();
  let from = 120;
  let move: { dir: number; since: number } | undefined;

  const position = () => {
    const way = move ? (move.dir * SPEED * (Date.now() - move.since)) / 1000 : 0;
    return Math.min(Math.max(from + way, 0), END);
  };
  function stop(): object {
    from = position();
    move = undefined;
    onChange();
    return {};
  }
  function feed(what: string, speed = 0): object {
    speeds.set(what, speed);
    onChange();
    return {};
  }
  return {
    stop,
    feed,
    /** What moves now. */
    get moving(): string[] {
      const isOnItsWay = move && position() !== (move.dir > 0 ? END : 0);
      const fed = [...speeds].flatMap(([name, speed]) => (speed === 0 ? [] : [name]));
      return isOnItsWay ? ['head', ...fed] : fed;
    },
    losePower(): void {
      stop();
      speeds.clear();
    },
    position: () => ({ X: Math.round(position()), Y: 0 }),
    go({ axis = '', dir, value }: { axis?: string; dir?: number; value?: number }): object {
      if (axis.toLowerCase() !== 'x') return feed(axis, value);
      if (dir !== 1 && dir !== -1) throw new MachineRefusal(400, 'no direction');
      from = position();
      move = { dir, since: Date.now() };
      onChange();
      return {};
    },
  };
}
