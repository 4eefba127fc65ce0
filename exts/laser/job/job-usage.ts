import type { JobDesign } from '@/ext-framework/processing/job/prepared-job';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { getAxisUsed, lightsOf, type Usage, usageOf } from '../series/usage';

/** What the job uses that the machine is at, else the one that is sent next. */
export class JobUsage {
  /** They hold until another program is made. */
  private given?: { lights: Usage; design?: JobDesign };
  /** Somebody has named the lights of the next job. */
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

  /** Whether somebody has named the lights of the next job; asked once for each. */
  consumeTaskLightInjection(): boolean {
    const wasGiven = this.isGivenForTask;
    this.isGivenForTask = false;
    return wasGiven;
  }
}
