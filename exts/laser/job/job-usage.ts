import type { JobDesign } from '@/ext-framework/processing/job/prepared-job';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { getAxisUsed, lightsOf, type Usage, usageOf } from '../series/usage';

/** The lights and axes of the job that the machine works on. Without one, those of the job that is sent next. */
export class JobUsage {
  /** The given lights count until another program is made. */
  private given?: { lights: Usage; design?: JobDesign };
  /** The lights of the next job were given from outside. */
  isGivenForTask = false;

  constructor(
    private readonly ext: Pick<SabloMaxDevice, 'config' | 'logInfo' | 'processingMode' | 'programs'>,
  ) {}

  get lights(): Usage {
    return this.lightsOf(this.ext.programs.design);
  }

  get axes(): Usage {
    return this.axesOf(this.ext.programs.design);
  }

  lightsOf(design?: JobDesign): Usage {
    const { given } = this;
    return given && given.design === design ? given.lights : lightsOf(design);
  }

  axesOf(design?: JobDesign): Usage {
    const { config, processingMode } = this.ext;
    return getAxisUsed(config, design, processingMode);
  }

  takeLights(lights: readonly string[]): void {
    this.given = { lights: usageOf(lights), design: this.ext.programs.design };
  }

  /** For a job that was made elsewhere. */
  setTaskLightUsage(lights: string[]): void {
    const { ext } = this;
    ext.logInfo('setTaskLightUsage', lights);
    this.takeLights(lights);
    this.isGivenForTask = true;
    ext.logInfo('setTaskLightUsage done', this.lights);
  }

  /** Whether the lights of the next job were given. Every job asks only once. */
  consumeTaskLightInjection(): boolean {
    const wasGiven = this.isGivenForTask;
    this.isGivenForTask = false;
    return wasGiven;
  }
}
