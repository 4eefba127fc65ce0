import type { Machine } from './machine';
import { command, type MachineCall } from './request';

type Fields = Record<string, unknown>;

/** What a laser shines with beside its jobs, and how its camera looks. Without power it forgets what it was told. */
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

  /** Machines with two lights are told of one of them or of both. */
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
    /** One call for all that stands around the head, by its type. */
    part: this.onCommand((data, { type }) => {
      if (type === 'fill_light') this.setFillLight(data);
      if (type === 'ir_led') this.setPointer(data);
    }),
    laserHead: this.onCommand(({ value }) => this.take('blueLaser', value)),
    camera: this.onCommand(({ value }, { exp = value }) => this.take('exposure', exp)),
    sharpness: this.onCommand(({ sharpness }) => this.take('sharpness', sharpness)),
    /** Of the motion commands only the one that lights the blue laser shows. */
    motion: command((machine, { params }) => {
      machine.assertAtRest();
      this.take('blueLaser', /^M3S(\d+)/.exec(String(params.cmd))?.[1]);
      return {};
    }),
  };
}
