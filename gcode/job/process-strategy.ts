/*
 * Takes a parsed job to its finished program: the elements are saved, the hooks fill the manifest,
 * and the kit is then asked for the program. The hooks return nothing; they pass their results on
 * through the generator's one data parser, which the later steps read.
 */
import { assertKitSuccess } from './kit-reply';
import { buildGcodeNote } from './note';
import type { GcodeReply, GcodeRequest } from './platform';
import { createBuildParams } from './program';
import type { StrategyGenerator } from './strategy';

/** Makes the program of a job. A series overrides the three hooks that fill the manifest. */
export class ProcessStrategy<G extends StrategyGenerator = StrategyGenerator> {
  constructor(protected readonly generator: G) {}

  async generate(): Promise<GcodeReply> {
    await this.generator.dataParser.saveElements();
    await this.buildProcessManifest();
    return this.buildGCode(await this.createBuildParams());
  }

  async buildProcessManifest(): Promise<void> {
    const { dataParser, config, deviceInfo } = this.generator;
    await this.genProcessParams();
    await this.genProcessElements();
    await this.generalGcodeHeadAndTail();
    const versions = { version: '1.0.0', algorithmVersion: '1.0.0' };
    // The note reads the size, start and axis transform, and goes before the head, so it must
    // follow the hooks. It must also precede setup, or the stored manifest would lack it.
    buildGcodeNote(dataParser, config.process, { power: deviceInfo.power, ...versions });
    await dataParser.setup();
  }

  async genProcessParams(): Promise<void> {}

  async genProcessElements(): Promise<void> {}

  async generalGcodeHeadAndTail(): Promise<void> {}

  createBuildParams(): Promise<GcodeRequest> {
    const { dataParser, config } = this.generator;
    return createBuildParams(dataParser.platform, dataParser.processMode, config.process);
  }

  /**
   * The kit can resolve and still have failed: a code other than 0 or an empty reply throws here.
   */
  async buildGCode(request: GcodeRequest): Promise<GcodeReply> {
    const reply = await this.generator.dataParser.generateProgram(request);
    assertKitSuccess(reply, 'The program could not be generated');
    return reply;
  }
}
