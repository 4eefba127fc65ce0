import { NO_READING_TEMP } from '@/exts/PV220/model/open-constants';
import type { Machine } from '../machine';

const ROOM_TEMP = 24;
const PRINT_TEMP = 32;
const ASLEEP = 2;
const AWAKE = 1;

interface Head {
  isAsleep: boolean;
  /** When the temperature began to change towards the target, and from which value. */
  from: number;
  since: number;
  target: number;
}

/** The print heads for both ink sets, which warm up and cool down by themselves. */
export class PrintHeads {
  private readonly heads: Head[] = [1, 2].map(() => ({
    isAsleep: false,
    from: PRINT_TEMP,
    since: 0,
    target: PRINT_TEMP,
  }));

  constructor(
    private readonly machine: Machine,
    /** Some printers have only one. */
    private readonly count: () => number,
  ) {}

  private temperatureOf({ from, since, target }: Head): number {
    const pace = this.machine.times.job / 20;
    return target + (from - target) * Math.exp((since - Date.now()) / pace);
  }

  /** Without a target a head takes the temperature of the room. */
  heat(targets: readonly (number | undefined)[]): void {
    for (const [at, head] of this.heads.entries()) {
      const target = Math.max(targets[at] ?? ROOM_TEMP, ROOM_TEMP);
      Object.assign(head, { from: this.temperatureOf(head), since: Date.now(), target });
    }
  }

  /** Sets the temperature at once, as a person does on the control page. */
  set(temperature: number): void {
    for (const head of this.heads) {
      Object.assign(head, { from: temperature, target: temperature, since: Date.now() });
    }
  }

  get hottest(): number {
    return Math.max(...this.heads.slice(0, this.count()).map((head) => this.temperatureOf(head)));
  }

  rest(road: number, isAsleep: boolean): void {
    for (const [at, head] of this.heads.entries()) {
      if (!road || road === at + 1) head.isAsleep = isAsleep;
    }
  }

  report() {
    return this.heads.map((head, at) => {
      const isThere = at < this.count();
      return {
        ink_road: at + 1,
        exit_state: isThere,
        work_state: head.isAsleep ? ASLEEP : AWAKE,
        temp: isThere ? Math.round(this.temperatureOf(head) * 10) / 10 : NO_READING_TEMP,
      };
    });
  }
}
