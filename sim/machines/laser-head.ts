import { drawSpot } from '../phone/kit/height-spot';
import { encodePng } from '../phone/kit/png';
import type { Job } from './job';
import type { LaserLights } from './laser-lights';
import { AXIS_END } from './laser-reach';
import type { Machine } from './machine';
import { MachineRefusal } from './request';

/** A whole move of the laser head takes so long, unless the machine's times say otherwise. */
const MOVE_MS = 300;

const STATUS = 'STATUS_CONTROLLER';

/** The head above the bed, and the light by which the height of the material is measured. */
export class LaserHead {
  /** The plate on the bed, in mm; a person changes it. */
  readonly switches = { materialThickness: 0 };
  height: number;
  private move?: ReturnType<typeof setTimeout>;
  private target = 0;
  private isFocusing = false;
  /** After a loss of power it reports the height 0, until it has found its zero again. */
  private isLost = false;
  /** The job that the loss of power has broken off, and the height at which the head began it. */
  private brokenOff?: { job: Job; start: number };

  constructor(
    private readonly machine: Machine,
    /** Where the focus lies on the bed, in mm from the zero of the axis. */
    private readonly plane: number,
    private readonly lights: LaserLights,
  ) {
    this.height = plane;
    machine.on('report', ({ type }) => {
      if (type === 'WORK_FINISHED' || type === 'WORK_STOPED') this.follow();
      // Before it enters a mode of its own, the machine finds its zero.
      if (type === 'MODE_CHANGE' && machine.isInMode) this.isLost = false;
    });
  }

  get isMoving(): boolean {
    return this.move !== undefined;
  }

  private get surface(): number {
    return this.plane + this.switches.materialThickness;
  }

  /** Moves the head, or answers its height. The end of a move is a notice. */
  control({ action, z, Z, autoHome }: Record<string, unknown>): object {
    if (action === 'coord') return { value: this.isLost ? 0 : this.height };
    if (action === 'stop' || action === 'auto_stop') {
      this.stop();
      return {};
    }
    this.machine.assertAtRest();
    if (action === 'auto_start') this.focus();
    else if (action === 'goTo') this.goTo(Number(z ?? Z), !autoHome);
    return {};
  }

  private goTo(target: number, isFocusMove: boolean): void {
    if (!(target >= 0 && target <= AXIS_END)) throw new MachineRefusal(400, 'no such height');
    clearTimeout(this.move);
    this.target = target;
    this.move = setTimeout(() => {
      this.move = undefined;
      this.isFocusing = false;
      this.isLost = false;
      this.height = target;
      this.machine.notice('LASER_HEAD', 'MODE_CHANGE', { z: target });
      if (isFocusMove) this.machine.notice(STATUS, 'FOCUS_FINISHED', {});
    }, this.machine.times.headMove ?? MOVE_MS);
  }

  private focus(): void {
    this.isFocusing = true;
    this.machine.notice(STATUS, 'FOCUS_STARTED', {});
    this.goTo(this.surface, true);
    this.onLid();
  }

  /** The power is off: a moving head stops halfway. */
  forget(): void {
    if (this.isMoving) this.height = (this.height + this.target) / 2;
    clearTimeout(this.move);
    this.move = undefined;
    this.isFocusing = false;
  }

  /** As `forget`, and for a job's program that the loss of power has broken off. */
  breakOff(): void {
    this.forget();
    this.isLost = true;
    const { interrupted, times } = this.machine;
    if (!interrupted || interrupted.job === this.brokenOff?.job) return;
    const { job, worked } = interrupted;
    this.brokenOff = { job, start: this.height };
    this.follow(job, worked / times.job);
  }

  private stop(info?: string): void {
    this.forget();
    this.machine.notice(STATUS, 'FOCUS_STOPED', info ?? {});
  }

  /** Machines that need a closed lid stop focusing when it is opened. */
  onLid(): void {
    const { switches, model } = this.machine;
    if (switches.lidOpen && this.isFocusing && model.lidSensors?.includes('H3')) this.stop('Gap');
  }

  /** A job's program moves the head, too, and leaves it where it was broken off. */
  private follow(job = this.machine.job.current, share = this.machine.job.progress): void {
    const { brokenOff, height, machine } = this;
    const start = job && job === brokenOff?.job ? brokenOff.start : height;
    if (machine.program) this.height = heightAfter(machine.program.motion, share, start);
  }

  /** Without the fill lights the camera sees nothing but the measuring light. */
  async photographSpot(): Promise<Uint8Array | undefined> {
    return this.lights.isDark ? encodePng(drawSpot(this.surface - this.height)) : undefined;
  }
}

/** Between G91 and G90, each distance counts from the position before. */
function heightAfter(motion: string, share: number, start: number): number {
  let height = start;
  let isRelative = false;
  for (const { 1: way, 2: z, index } of motion.matchAll(/^(?:G9([01])|G0?[01] ?Z(-?[\d.]+))/gm)) {
    if (index >= share * motion.length) break;
    if (way) isRelative = way === '1';
    else height = isRelative ? height + Number(z) : Number(z);
  }
  return height;
}
