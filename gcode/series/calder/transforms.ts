/*
 * Fills in the process parameters, element commands and file head and tail for a laser job. The
 * parameter step turns the gap between red cross and laser into params.offset, and in the plane
 * modes also into a shift of both axes with the opposite sign. The element step renders its two
 * heads once and puts them before each element's own config text. The head and tail templates
 * share one start point, taken from the rectangle around the job.
 */
import type { ModeSettings } from '../../job/types';
import { fillElements, rasterConfig, vectorConfig } from '../../strategies/elements';
import { axes, fillProcessParams } from '../../strategies/process-params';
import type { DeviceInfo, SeriesTransforms } from '../../strategies/transforms';
import { compileTemplate } from '../../template';
import { PositioningLight, StartPointMode } from '../../vocabulary';
import { type Point, rectAnchorPoint } from './anchor-point';
import type { CalderGcodeConfig } from './config';

const PLANE_MODES = ['LASER_PLANE', 'SUPER_LASER_PLANE', 'SCREEN_PRINT', 'LASER_CYLINDER'];

/** A laser of this power, in watts, is switched on and off by the program. */
const CONTINUOUS_LIGHT_POWER = 2;

export const calderTransforms: SeriesTransforms<CalderGcodeConfig> = {
  processParams(parser, options) {
    const { config, deviceData, deviceInfo } = options;
    const { mode, data } = deviceData;
    fillProcessParams(parser, options, (params) => {
      const { x, y } = crossOffset(config.process.powerMapOffset, deviceInfo, data[mode]!);
      params.offset = { x, y };
      params.start = { x: 0, y: 0, z: 0 };
      // For a gap of x = -1.5 the X axis gets +1.5. In other modes the gap is stored in
      // params.offset only.
      if (PLANE_MODES.includes(mode)) params.transform = axes(['X', 1, -x], ['Y', 1, -y]);
    });
  },

  elements(parser, options) {
    const { config, deviceInfo } = options;
    const values = { isContinuousLight: deviceInfo.power === CONTINUOUS_LIGHT_POWER };
    const rasterHead = compileTemplate(config.templates.bitmapHead)(values);
    const vectorHead = compileTemplate(config.templates.vectorHead)(values);
    fillElements(parser, options, {
      commands: (element, isRaster) => ({
        head: isRaster ? rasterHead + rasterConfig(element) : `${vectorHead}${vectorConfig(element)} \n`,
        tail: '',
      }),
    });
  },

  headAndTail(parser, { config, deviceInfo, isWalkBorder, processingArea }) {
    const { isCrossOn, typeCommand, isAbsoluteLocation, needFire, lowLightPower, startPointId } = deviceInfo;
    // Head and tail must name the same start point, so both get this one object. A missing
    // startPointId counts as 0.
    const start = {
      isProcessStartPoint: isAbsoluteLocation,
      startPoint: rectAnchorPoint(parser.boundingRect, Number(startPointId ?? 0)),
    };
    return {
      gcodeHead: compileTemplate(config.templates.gCodeHead)({
        ...start,
        isWalkBorder,
        crossCommand: isCrossOn ? 'S1' : 'S0',
        typeCommand,
        width: processingArea.width,
        height: processingArea.height,
      }),
      gcodeTail: compileTemplate(config.templates.gCodeTail)({
        ...start,
        needFire,
        lowLightPower,
        isNeedBackOrigin: isAbsoluteLocation && !isWalkBorder,
      }),
    };
  },
};

/** How far the laser stands beside the red cross by which the user has placed the job. */
function crossOffset(
  powerMapOffset: CalderGcodeConfig['process']['powerMapOffset'],
  { power, gMode, isRedLight, redCrossOffsetX, redCrossOffsetY }: DeviceInfo,
  { processStartPoint }: ModeSettings,
): Point {
  // The gap matters only if the cross was the guide and the job doesn't start at an absolute
  // position. A power without an entry in the map also gives a zero offset.
  const isPlacedByCross = gMode === PositioningLight.RED_CROSS && !isRedLight;
  const laser = powerMapOffset[Number(power)];
  if (!isPlacedByCross || processStartPoint === StartPointMode.ABSOLUTE || !laser) return { x: 0, y: 0 };
  // The subtraction binds tighter than ||, so a cross offset that isn't a number ends as 0 and not
  // as NaN. With the cross at 18.5 and the laser at 20, the result is -1.5.
  const beside = (cross: unknown, offset: number) => (cross == null ? 0 : Number(cross) - offset || 0);
  return { x: beside(redCrossOffsetX, laser.x), y: beside(redCrossOffsetY, laser.y) };
}
