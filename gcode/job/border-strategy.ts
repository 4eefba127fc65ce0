/*
 * Makes the program that frames a job from the job's parsed data. A drawn outline from the canvas
 * is preferred to the job's rectangle, and either one becomes the single element of the manifest.
 * Three empty steps then let a subclass adjust the manifest before it is written and turned into a
 * program.
 */
import { boxOfRect } from './bounds';
import { GcodeFileLayout } from './file-layout';
import { buildBorderProgram, removeBorderProgram } from './program';
import type { StrategyGenerator } from './strategy';
import { rectPathData } from './svg';
import type { WalkBorderParams } from './types';

export const DEFAULT_WALK_BORDER_PARAMS: WalkBorderParams = { mode: 'rect', power: 3, speed: 20 };

/** The speed for an outline that the user has drawn. */
const CUSTOM_OUTLINE_SPEED = 16_000;

/** Makes the program that runs along the outline of a job. */
export class BorderStrategy<G extends StrategyGenerator = StrategyGenerator> {
  constructor(protected readonly generator: G) {}

  async generate(): Promise<{ code: number; border: string }> {
    const { dataParser } = this.generator;
    await removeBorderProgram(dataParser.platform);
    // `setup` passes on no mask while this is set, though the framed rectangle may still be the
    // mask's.
    dataParser.isWalkBorder = true;
    try {
      await this.buildBorderManifest();
      // Without `await`, the flag would be reset while the program is still being made.
      return await this.buildGCode();
    } finally {
      dataParser.isWalkBorder = false;
    }
  }

  async buildBorderManifest(): Promise<void> {
    const { dataParser, canvasInfo } = this.generator;
    const params = this.getWalkBorderParams();
    const outline = canvasInfo.framingBorderSvgInfo;
    if (outline) {
      // Only the speed is replaced: the configured power stays, and a `scan` mode has no effect on
      // a drawn outline.
      await dataParser.createCustomBorderElements(outline, { ...params, speed: CUSTOM_OUTLINE_SPEED });
    } else {
      await dataParser.createBorderElements(this.makeWalkBorderElementSource(), params);
    }
    await this.genProcessParams();
    await this.genProcessElements();
    await this.generalGcodeHeadAndTail();
    // Comes last, as the elements and parameters set above go into the manifest; `undefined`
    // selects the default folder.
    await dataParser.setup(undefined, GcodeFileLayout.borderManifest);
  }

  getWalkBorderParams(): WalkBorderParams {
    const { dataParser, config } = this.generator;
    const params = config.process.walkBorder?.defaultWalkBorderParams?.[dataParser.processMode];
    const { power = '', speed = '' } = params ?? {};
    // Empty values in this log mean that the defaults are used.
    dataParser.platform.logger.info(`current device walk border power: ${power}, speed: ${speed}`);
    return params ?? DEFAULT_WALK_BORDER_PARAMS;
  }

  makeWalkBorderElementSource(): string {
    return rectPathData(boxOfRect(this.generator.dataParser.boundingRect));
  }

  async genProcessParams(): Promise<void> {}

  async genProcessElements(): Promise<void> {}

  async generalGcodeHeadAndTail(): Promise<void> {}

  async buildGCode(): Promise<{ code: number; border: string }> {
    await buildBorderProgram(this.generator.dataParser);
    return { code: 0, border: GcodeFileLayout.borderPath };
  }
}
