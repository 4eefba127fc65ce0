import { drawSpot } from '../phone/kit/height-spot';
import { encodePng } from '../phone/kit/png';
import type { Machine } from './machine';
import { MachineRefusal } from './request';

/** A whole move of the laser head takes no longer than this. */
const MOVE_MS = 300;

const STATUS = 'STATUS_CONTROLLER';

/** The head above the bed, and the light by which the height of the material is measured. */
export class LaserHead {
  /** The plate on the bed, in mm; a person changes it. */
  readonly switches = { materialThickness: 0 };
  private height: number;
  private move?: ReturnType<typeof setTimeout>;
  private isFocusing = false;
  private readonly lights = { front: true, back: true };

  constructor(
    private readonly machine: Machine,
    /** Where the focus lies on the bed, in mm from the zero of the axis. */
    private readonly plane: number,
  ) {
    this.height = plane;
  }

  private get surface(): number {
    return this.plane + this.switches.materialThickness;
  }

  /** Moves the head, or tells its height. The end of a move is a notice. */
  control({ action, z, Z, autoHome }: Record<string, unknown>): object {
    if (action === 'coord') return { value: this.height };
    if (action === 'stop' || action === 'auto_stop') this.stop();
    else if (action === 'auto_start') this.focus();
    else if (action === 'goTo') this.goTo(Number(z ?? Z), !autoHome);
    return {};
  }

  private goTo(target: number, isFocusMove: boolean): void {
    if (!Number.isFinite(target)) throw new MachineRefusal(400, 'no height');
    clearTimeout(this.move);
    this.move = setTimeout(() => {
      this.move = undefined;
      this.isFocusing = false;
      this.height = target;
      this.machine.notice('LASER_HEAD', 'MODE_CHANGE', { z: target });
      if (isFocusMove) this.machine.notice(STATUS, 'FOCUS_FINISHED', {});
    }, MOVE_MS);
  }

  private focus(): void {
    this.isFocusing = true;
    this.machine.notice(STATUS, 'FOCUS_STARTED', {});
    this.goTo(this.surface, true);
    this.onLid();
  }

  private stop(info?: string): void {
    clearTimeout(this.move);
    this.move = undefined;
    this.isFocusing = false;
    this.machine.notice(STATUS, 'FOCUS_STOPED', info ?? {});
  }

  /** Machines with a closed lid focus no further once it is open. */
  onLid(): void {
    const { switches, model } = this.machine;
    if (switches.lidOpen && this.isFocusing && model.lidSensors?.includes('H3')) this.stop('Gap');
  }

  /** Machines with two lights are told of one of them or of both. */
  setFillLight({ value, front = value, back = value }: Record<string, unknown>): void {
    const { lights } = this;
    if (front !== undefined) lights.front = Boolean(front);
    if (back !== undefined) lights.back = Boolean(back);
  }

  /** Without the fill lights the camera sees nothing but the measuring light. */
  async photographSpot(): Promise<Uint8Array | undefined> {
    const { lights } = this;
    return !lights.front && !lights.back ? encodePng(drawSpot(this.surface - this.height)) : undefined;
  }
}
