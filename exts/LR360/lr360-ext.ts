/*
 * Puts the LR360 together from the shared Sablo Max device and the parts where it differs: events,
 * safety key, checks, camera, gcode and processor. Each part gets the device itself and reaches
 * the others through it. Heating and the light source are handed on to the processor.
 */
import type { Platform } from '@/ext-framework/contract/platform';
import type { WalkBorderParams } from '@/gcode/job/types';
import { LocalInfraredCamera } from '../laser/camera/local-infrared-camera';
import { readBlueLaserTemperature } from '../laser/device/blue-laser-temperature';
import { type LaserContexts, SabloMaxDevice } from '../laser/device/sablo-max-device';
import type { SabloMaxDeviceEvents } from '../laser/events/device-events';
import { SafetyKeyEvents } from '../laser/events/md-events';
import { LR360GcodeBuilder, LR360Processor } from '../laser/job/lr360';
import type { LaserPictures } from '../laser/pictures/pictures';
import { MdModeManager } from '../laser/safety-key/md-mode-manager';
import { lr360Checker } from './checks';
import { lr360Definition, pictures } from './definition';

/** The small laser of the series. */
export class LR360Ext extends SabloMaxDevice {
  /**
   * These fields are set after the constructor of the base class has returned. Code that runs in
   * that constructor does not see them yet, unlike the getters and methods below.
   */
  override events: SabloMaxDeviceEvents = new SafetyKeyEvents(this);
  override md: MdModeManager = new MdModeManager(this);
  override checker = lr360Checker;
  override readonly camera: LocalInfraredCamera = new LocalInfraredCamera(this);
  override gcodeBuilder: LR360GcodeBuilder = new LR360GcodeBuilder(this);
  override processor: LR360Processor = new LR360Processor(this);

  constructor({ config = lr360Definition, ...contexts }: LaserContexts, platform: Platform) {
    super({ config, ...contexts }, platform);
  }

  override get res(): LaserPictures {
    return pictures;
  }

  /** The framing power needs no conversion, as it already follows the temperature of the blue laser. */
  override mapPower(params: WalkBorderParams): WalkBorderParams {
    return params;
  }

  override getBlueLaserNTC(): Promise<unknown> {
    return readBlueLaserTemperature(this);
  }

  get elementUseRedLight(): boolean {
    // `lightUsed` may lack the entry for red, and `Boolean` turns that into false.
    return Boolean(this.lightUsed.red);
  }
  // Every upload warms up the red laser by itself, but other pages may need it earlier.
  preHeat = () => this.processor.preHeat();
  /**
   * Three names for one action: this, `preHeat` and `beforeRepeat` all end in `preHeat` of the
   * processor, so a change there reaches each of them.
   */
  setPreheat = () => this.processor.preHeat();
  beforeRepeat = () => this.processor.preHeat();
  setLightSource = () => this.processor.setLightSource();
}
