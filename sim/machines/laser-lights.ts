import type { Machine } from './machine';
import { command, type MachineCall } from './request';

type Fields = Record<string, unknown>;

/** The lights that a laser shines outside of its jobs, and its camera settings. Without power it forgets them. */
export class LaserLights {
  private told: Fields = {};

  constructor(private readonly machine: Machine) {}

  /** In the firmware's own units. */
  get now() {
    const { fillLightBrightness, fillLightBrightFront, fillLightBrightBack } = this.machine.configs;
    return {
      front: fillLightBrightFront ?? fillLightBrightness,
      back: fillLightBrightBack ?? fillLightBrightness,
      redPointer: true,
      blueLaser: 0,
      exposure: 0,
      sharpness: 0,
      ...this.told,
    } as Record<'front' | 'back' | 'blueLaser' | 'exposure' | 'sharpness', number> & { redPointer: boolean };
  }

  get isDark(): boolean {
    const { front, back } = this.now;
    return !front && !back;
  }

  forget(): void {
    this.told = {};
  }

  private take(name: string, value: unknown): void {
    if (value !== undefined) this.told[name] = typeof value === 'string' ? Number(value) : value;
  }

  /** Machines with two fill lights get a value for one of them or for both. */
  private setFillLight({ value, front = value, back = value }: Fields): void {
    this.take('front', front);
    this.take('back', back);
    const { now, machine } = this;
    const lights =
      'fillLightBrightFront' in machine.configs ? { front: now.front, back: now.back } : now.back;
    machine.notice('FILL_LIGHT', 'VALUE_CHANGE', lights);
  }

  private setPointer({ action }: Fields): void {
    if (action === 'on' || action === 'off') this.take('redPointer', action === 'on');
  }

  private readonly onCommand = (change: (data: Fields, params: Fields) => void): MachineCall =>
    command((_, { data, params }) => {
      change({ ...data }, params);
      return {};
    });

  readonly calls = {
    fillLight: this.onCommand((data) => this.setFillLight(data)),
    pointer: this.onCommand((data) => this.setPointer(data)),
    /** One call sets all parts around the head, by their type. */
    part: this.onCommand((data, { type }) => {
      if (type === 'fill_light') this.setFillLight(data);
      if (type === 'ir_led') this.setPointer(data);
    }),
    laserHead: this.onCommand(({ value }) => this.take('blueLaser', value)),
    camera: this.onCommand(({ value }, { exp = value }) => this.take('exposure', exp)),
    sharpness: this.onCommand(({ sharpness }) => this.take('sharpness', sharpness)),
    /** Only the motion command that lights the blue laser has an effect here. */
    motion: command((machine, { params }) => {
      machine.assertAtRest();
      this.take('blueLaser', /^M3S(\d+)/.exec(String(params.cmd))?.[1]);
      return {};
    }),
  };
}
