import { sleep } from '@/common/timing';
import { PalletKind } from '@/exts/PV220/model/hardware';
import { AxisLimits } from '@/exts/PV220/model/limits';
import { EMPTY_DTG_PLATE_Z, EMPTY_PLATE_Z } from '@/exts/PV220/model/open-constants';
import type { Machine } from '../machine';
import { command, type MachineCalls, MachineRefusal } from '../request';

type Axis = 'x' | 'y' | 'z';
type Position = Record<Axis, number>;

const MS_PER_MM = 1;
/** The longest time for the way home or a scan, however long the simulated jobs are. */
const MOST_MS = 400;
const LEAST_MS = 40;
const STOPPED = 1;
const BLOCKED = 1;
const DIRTY = 2;
const Z_MEASURE = 4;

export interface CarriageSwitches {
  plate: number;
  /** The height of what lies on the plate, in mm. */
  objectHeight: number;
  moveFails: boolean;
  sensorDirty: boolean;
  nothingFound: boolean;
}

/** How far the plate has to rise until the sensor meets what lies there: less for a taller object. */
export const plateTopOf = ({
  plate,
  objectHeight,
}: Pick<CarriageSwitches, 'plate' | 'objectHeight'>): number =>
  (plate === PalletKind.DTG ? EMPTY_DTG_PLATE_Z : EMPTY_PLATE_Z) - objectHeight;

/** On its way to a scan, the head rests for a moment. */
export type Activity = 'Motion' | 'Scan' | 'Rest';

interface Task {
  timer: NodeJS.Timeout;
  stop(): void;
}

interface Reports {
  tell(path: string, info: object): void;
  /** What the head is doing now; undefined once it has stopped. */
  onActivity(activity: Activity | undefined): void;
  assertReady(): void;
  /** Takes the picture, before the scan is reported. */
  photograph(mode: string, position: Position): Promise<void>;
}

/** Moves the head, one move at a time. Each order is answered at once and reported at its end. */
export class Carriage {
  readonly position: Position = { x: 0, y: 0, z: 0 };
  private running?: Task;

  constructor(
    private readonly machine: Machine,
    private readonly switches: CarriageSwitches,
    private readonly reports: Reports,
  ) {}

  readonly calls: MachineCalls = {
    'GET /project/device/coordinate': () => ({ ...this.position }),
    'GET /project/control/is-need-reset-y-axis': () => ({ need_reset: false }),
    'POST /project/control/absolute-move': command((_, { data }) => this.move(this.read(data.coor))),
    'POST /project/control/relative-move': command((_, { data }) => {
      const steps = Object.entries(this.read(data.coor)) as [Axis, number][];
      return this.move(Object.fromEntries(steps.map(([axis, by]) => [axis, this.position[axis] + by])));
    }),
    'POST /project/control/home': command((_, { params }) => this.home(String(params.axis ?? 'ALL'))),
    'POST /project/control/stop-move': command(() => this.stop()),
    'POST /project/device/reset-axis-pos': command(() => ({})),
    'POST /project/device/scan/start': command((_, { data }) => this.scan(data)),
    'POST /project/device/scan/stop': command(() => this.stop()),
  };

  private get workMs(): number {
    const { job, headMove = Math.min(job / 50, MOST_MS) } = this.machine.times;
    return headMove;
  }

  private read(coordinates: Record<string, unknown> = {}): Partial<Position> {
    const axes = Object.entries(coordinates).map(([axis, at]) => [axis.toLowerCase(), Number(at)]);
    if (!axes.length || axes.some(([axis, at]) => !(String(axis) in this.position) || Number.isNaN(at))) {
      throw new MachineRefusal(400, 'no such axis');
    }
    return Object.fromEntries(axes);
  }

  /** Runs until its end, unless it is stopped or a lid is opened. `onEnd` gets the share that is done. */
  private run(activity: 'Motion' | 'Scan', ms: number, onEnd: (share: number, isStopped: boolean) => void) {
    this.reports.assertReady();
    if (this.running) throw new MachineRefusal(503, 'the head is moving');
    const start = Date.now();
    const end = (isStopped: boolean) => {
      clearTimeout(this.running?.timer);
      this.running = undefined;
      this.reports.onActivity(undefined);
      onEnd(isStopped ? Math.min((Date.now() - start) / ms, 1) : 1, isStopped);
    };
    this.running = { timer: setTimeout(() => end(false), ms), stop: () => end(true) };
    this.reports.onActivity(activity);
    return {};
  }

  private turnTo(activity: Activity, ms: number): void {
    const { running } = this;
    setTimeout(() => running === this.running && this.reports.onActivity(activity), ms);
  }

  private outcome(isStopped: boolean) {
    const { moveFails } = this.switches;
    if (isStopped) return { code: STOPPED, msg: 'stopped' };
    return moveFails ? { code: BLOCKED, msg: 'axis blocked' } : { code: 0 };
  }

  private travel(target: Partial<Position>, share: number): void {
    for (const [axis, at] of Object.entries(target) as [Axis, number][]) {
      const from = this.position[axis];
      this.position[axis] = Math.round((from + (at - from) * share) * 100) / 100;
    }
  }

  private move(target: Partial<Position>): object {
    const { z = 0, x = 0 } = target;
    if (z > AxisLimits.Z_AXIS.max || x > AxisLimits.X_AXIS.max) throw new MachineRefusal(400, 'out of reach');
    const ways = Object.entries(target).map(([axis, at]) => Math.abs(at - this.position[axis as Axis]));
    const ms = this.machine.times.headMove ?? Math.max(LEAST_MS, MS_PER_MM * Math.max(...ways));
    const answer = this.run('Motion', ms, (share, isStopped) => {
      const outcome = this.outcome(isStopped);
      this.travel(target, this.switches.moveFails ? share / 2 : share);
      this.reports.tell('project/device/move/result', { info: outcome });
    });
    this.reports.tell('project/device/move/start', { info: target });
    return answer;
  }

  private home(axis: string): object {
    const name = axis.toLowerCase();
    const target = name === 'all' ? { x: 0, y: 0, z: 0 } : this.read({ [name]: 0 });
    return this.run('Motion', this.workMs, (share, isStopped) => {
      if (!this.switches.moveFails) this.travel(target, share);
      this.reports.tell('project/device/go-home/result', { info: this.outcome(isStopped) });
    });
  }

  /** Moves by itself to where the heads are capped. */
  returnHome(): void {
    const way = Math.max(...Object.values(this.position));
    const ms = this.machine.times.headMove ?? MS_PER_MM * way;
    if (!way || this.running || this.machine.switches.lidOpen) return;
    this.run('Motion', ms, (share) => this.travel({ x: 0, y: 0, z: 0 }, share));
  }

  /** The sensor looks for the top of what lies there, or along the plate. */
  private scan({ mode = '', z = AxisLimits.Z_AXIS.max }: { mode?: string; z?: number }): object {
    const isHeight = mode === 'z-measure';
    const answer = this.run(isHeight ? 'Motion' : 'Scan', this.workMs, async (_, isStopped) => {
      // The head rests before the result of its sensor is known.
      if (!isStopped) await sleep(this.workMs / 2);
      const { sensorDirty, nothingFound } = this.switches;
      const top = plateTopOf(this.switches);
      if (!isStopped) await this.reports.photograph(mode, { ...this.position });
      const isFound = !isHeight || (!nothingFound && top <= z);
      // The plate stays where the sensor has met it.
      if (isHeight && !isStopped) this.position.z = isFound ? top : z;
      const code = isStopped ? STOPPED : sensorDirty ? DIRTY : 0;
      const found = {
        is_detect: isFound,
        detect_code: code,
        sta: code,
        z_coord: isHeight && isFound ? top : 0,
        y_position: this.position.y,
        mode: Z_MEASURE,
      };
      this.reports.tell('project/device/scan/result', { info: found });
    });
    if (isHeight) {
      this.turnTo('Rest', this.workMs * 0.3);
      this.turnTo('Scan', this.workMs * 0.4);
    }
    return answer;
  }

  stop(): object {
    this.running?.stop();
    return {};
  }
}
