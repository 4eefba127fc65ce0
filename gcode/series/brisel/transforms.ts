/*
 * Supplies the steps of program generation that are special to this series. `processParams` has to
 * come first: it sets the start, the axes and the multiples for the mode, and the other two steps
 * read them from `parser.source.params`. `elements` then gives each element its backlash and
 * commands, and `headAndTail` wraps the whole program. On a curved surface the air is set once in
 * the program's head, otherwise in the heads of the elements.
 */
import { commandNumber } from '../../command-number';
import { accessoryGcode } from '../../job/accessories';
import { interpolateBacklash } from '../../job/element-values';
import type { ProcessElement } from '../../job/types';
import { fillElements, rasterConfig, vectorConfig } from '../../strategies/elements';
import { axes, fillProcessParams } from '../../strategies/process-params';
import type { SeriesTransforms, TransformOptions } from '../../strategies/transforms';
import { compileTemplate } from '../../template';
import { PositioningLight } from '../../vocabulary';
import type { BriselGcodeConfig } from './config';
import {
  airAssistOf,
  isLowPower,
  laserHeadPositionOf,
  laserPositionOf,
  redCrossOffsetOf,
} from './laser-head';

/** How far the conveyor moves for each millimetre of the design. */
const CONVEYOR_MULTIPLE = 1.8044;

/**
 * In these modes the U axis turns or feeds the material in place of a move along Y.
 */
const U_AXIS_MODES = ['LASER_CYLINDER', 'LASER_CONVEYOR_FEEDER'];

export const briselTransforms: SeriesTransforms<BriselGcodeConfig> = {
  processParams(parser, options) {
    const { config, deviceData, deviceInfo, isWalkBorder, processingArea: area } = options;
    const { mode, data } = deviceData;
    const settings = data[mode]!;
    const { logger } = parser.platform;
    logger.info('walkBorder=>transformProcessParams', isWalkBorder);
    logger.info('gMode=>', deviceInfo.gMode);
    fillProcessParams(parser, options, (params) => {
      const { start } = params;
      params.offset = { x: 0, y: 0 };
      // A focal length of 0 is a valid setting and is kept; only a missing one leaves `focalLen`
      // unset.
      if (settings.focalLength != null) params.focalLen = commandNumber(settings.focalLength, 'focalLength');
      switch (mode) {
        case 'CURVE_PROCESS':
          params.z_max = config.Z_MAX - config.SAFE_DISTANT;
          params.transform = axes(['X', 1], ['Y', 1]);
          break;
        case 'LASER_PLANE':
        case 'SCREEN_PRINT':
          params.transform = axes(['X', 1], ['Y', 1]);
          break;
        case 'LASER_CYLINDER': {
          const cross = redCrossOffsetOf(laserHeadPositionOf(config, deviceInfo.power));
          // The job starts at the red cross, not at the laser. With the laser at y = 100 and no
          // known head position, that is 100 + 21.8 = 121.8.
          start.y = (laserPositionOf(deviceInfo)?.y ?? 0) + cross.y;
          // Splits the multiple into size and direction, and the size must be taken before the
          // direction overwrites it. For a roller, 2.5 becomes `uMultiple` 2.5 and
          // `rotateMultiple` -1; other attachments get 1. A missing type counts as a roller.
          if (params.rotateMultiple) {
            params.uMultiple = Math.abs(params.rotateMultiple);
            params.rotateMultiple = (settings.rotaryAttachmentType ?? 'roller') === 'roller' ? -1 : 1;
          }
          // Needs the final `rotateMultiple` and `start.y`, so it has to stay last.
          params.transform = axes(['X', 1], ['U', params.rotateMultiple, start.y]);
          break;
        }
        case 'LASER_CONVEYOR_FEEDER':
          start.y = commandNumber(area.startY, 'startY');
          // Cancels the start: with `startY` 30, the offset is -30.
          params.offset.y = -start.y;
          params.rotateMultiple = 1;
          params.uMultiple = CONVEYOR_MULTIPLE;
          params.transform = axes(['X', 1], ['U', 1, start.y]);
          break;
      }
    });
  },

  elements(parser, options) {
    const { config, deviceInfo, isWalkBorder } = options;
    const { processMode, focalLen } = parser.source.params;
    // In a curved program, the head of the program replaces those of its elements.
    const isCurved = processMode === 'CURVE_PROCESS' && !isWalkBorder;
    const backlash = config.process.backlash(deviceInfo.power);
    // Tracing the border of a curved job still needs the ordinary heads. They are rendered once
    // here, not again for each element.
    const headOf = isCurved ? () => '' : elementHeads(parser.source.params, options);
    fillElements(parser, options, {
      isGrayAtPeak: true,
      focalLen: isCurved ? undefined : ((focalLen as number | undefined) ?? 0),
      commands(element, isRaster) {
        // The table is looked up at a sixtieth of the element's speed, so 6000 reads the value for
        // 100. A missing speed counts as 0.
        element.backlashValue = interpolateBacklash(backlash, (element.speed ?? 0) / 60);
        const line = isRaster ? rasterConfig(element) : `${vectorConfig(element)} \n`;
        return { head: headOf(element, isRaster) + line, tail: '' };
      },
    });
  },

  headAndTail(parser, options) {
    const { config, deviceInfo, isWalkBorder } = options;
    const { templates } = config;
    const { params } = parser.source;
    const accessories = accessoryGcode(deviceInfo, parser.platform.storage);
    const position = laserPositionOf(deviceInfo);
    // Only the curved head is told when the resting place is unknown, through an undefined
    // `position`. Everything else falls back to 0, 0.
    const originPoint = position ?? { x: 0, y: 0 };
    if (params.processMode === 'CURVE_PROCESS') {
      // One gear serves the whole curved program, cuts included, as its elements have no heads of
      // their own.
      const gear = airAssistOf(config, deviceInfo).score;
      const head = { position, gear, accessoriesConfig: accessories.head };
      const tail = { position: originPoint, accessoriesConfig: accessories.tail };
      return {
        gcodeHead: compileTemplate(templates.curveHead)(head),
        gcodeTail: compileTemplate(templates.curveTail)(tail),
      };
    }

    // Decides whether the head carries the U multiple, for instance `M535U1.8044` for the
    // conveyor. In other modes the command is null.
    const useUAxis = U_AXIS_MODES.includes(params.processMode);
    const isFeeder = params.processMode === 'LASER_CONVEYOR_FEEDER';
    // The U axis stays where it is at the end only for a conveyor whose setting is exactly the
    // text '0'. A missing setting lets it return.
    return {
      gcodeHead: compileTemplate(templates.gCodeHead)({
        isOpenCross: isWalkBorder && deviceInfo.gMode === PositioningLight.RED_CROSS,
        isWalkBorder,
        size: params.size,
        start: params.start,
        useUAxis,
        isFeeder,
        xAxisAcceleration: config.X_ACCELERATION[deviceInfo.xAxisAcceleration ? 'ON' : 'OFF'],
        uMultipleCommand: useUAxis ? `M535U${params.uMultiple}` : null,
        originPoint,
        accessoriesConfig: accessories.head,
      }),
      gcodeTail: compileTemplate(templates.gCodeTail)({
        UAxisShouldBack: !(isFeeder && deviceInfo.feederBackToOriginConfig === '0'),
        originPoint,
        accessoriesConfig: accessories.tail,
      }),
    };
  },
};

/** The commands before images, before paths that are cut and before all others. */
function elementHeads(
  { enableRelative, start }: { enableRelative?: boolean; start: { y: number } },
  { config, deviceInfo, isWalkBorder }: TransformOptions<BriselGcodeConfig>,
) {
  // Depends on values of the whole job only, so three finished texts are enough for any number of
  // elements.
  const { cut, score } = airAssistOf(config, deviceInfo);
  const common = { isWalkBorder, enableRelative, startY: start.y };
  const vectorHead = compileTemplate(config.templates.vectorHead);
  const bitmap = compileTemplate(config.templates.bitmapHead)({ ...common, gear: score, powerMode: 'M4' });
  // Only cuts by a laser outside the low-power list run with M3; everything else uses M4.
  const cutting = vectorHead({
    ...common,
    gear: cut,
    powerMode: isLowPower(config, deviceInfo) ? 'M4' : 'M3',
  });
  const engraving = vectorHead({ ...common, gear: score, powerMode: 'M4' });
  // Images are decided first, so `processingType` matters only for paths.
  return ({ processingType }: ProcessElement, isRaster: boolean) => {
    if (isRaster) return bitmap;
    return processingType === 'VECTOR_CUTTING' ? cutting : engraving;
  };
}
