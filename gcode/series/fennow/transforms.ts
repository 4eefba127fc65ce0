/*
 * Turns a job for the laser or the knife into process parameters and element commands, with a head
 * and tail taken from the config as they are. The parameter step decides the axes, the focal
 * length and whether the knife cuts. The element step reads isKnifeCut and focalLen back from the
 * parser's params, so these must be filled before it runs. A knife job's frame is made with the
 * laser, so it takes the vector templates and not those of the knife.
 */
import { commandNumber } from '../../command-number';
import type { CanvasDeviceData, ProcessElement } from '../../job/types';
import { fillElements, rasterConfig, vectorConfig } from '../../strategies/elements';
import { axes, fillProcessParams, type ParamsDraft } from '../../strategies/process-params';
import type { SeriesTransforms, TransformOptions } from '../../strategies/transforms';
import { compileTemplate, type TemplateRenderer } from '../../template';
import type { FennowGcodeConfig } from './config';
import { isKnifeMode, setKnifeFields } from './knife';

const OPEN_LASER = 'M141\nG4 P0.5\n';

/** How far the rollers of the rotary attachment move for each millimetre of the design. */
const ROLLER_FACTOR = 0.6;

export const fennowTransforms: SeriesTransforms<FennowGcodeConfig> = {
  processParams(parser, options) {
    const { config, deviceData, isWalkBorder, processingArea: area } = options;
    const { mode } = deviceData;
    fillProcessParams(parser, options, (params) => {
      params.transform = axes(['X', 1], ['Y', 1]);
      params.checkFocal = isWalkBorder ? null : true;
      // A frame has the height of its job.
      if (!isWalkBorder) params.focalLen = fennowFocalLength(deviceData, config);
      // The knife sets its own axes and skips the switch below.
      if (isKnifeMode(mode)) {
        setKnifeParams(params, options);
        return;
      }
      switch (mode) {
        case 'LASER_PLANE':
          params.openLaserStr = OPEN_LASER;
          break;
        case 'PASS_THROUGH':
          params.openLaserStr = OPEN_LASER;
          params.transform = axes(['X', 1], ['Y', 1, area.offsetY]);
          break;
        case 'LASER_CYLINDER':
          params.openLaserStr = OPEN_LASER;
          params.processDirection.direct = 'topToBottom';
          // Has to happen before the axes are built from it: a multiple of 3 becomes 5. A missing
          // or zero multiple is left alone.
          if (params.rotateMultiple) params.rotateMultiple /= ROLLER_FACTOR;
          params.transform = axes(['U', params.rotateMultiple, params.start.x], ['X', 1]);
          // The U axis above needs the old start.x, so the start is replaced last. With start.x at
          // 30 and a base height of 100, y becomes 70; without a base height it is 0.
          params.start = { x: 0, y: area.baseHeight ? Math.abs(params.start.x - area.baseHeight) : 0, z: 0 };
          break;
      }
    });
  },

  elements(parser, options) {
    const { config } = options;
    const { templates } = config;
    const { source } = parser;
    const isKnifeCut = Boolean(source.params.isKnifeCut);
    // A knife can't engrave, so all but the vector elements leave the job here, before any
    // commands are written.
    if (isKnifeCut) source.elements = source.elements.filter(({ type }) => type === 'Vector');

    const bitmapHead = compileTemplate(templates.bitmapHead);
    const vectorHead = compileTemplate(isKnifeCut ? templates.knifeHead : templates.vectorHead);
    fillElements(parser, options, {
      focalLen: isKnifeCut ? undefined : (source.params.focalLen as number | undefined),
      commands(element, isRaster) {
        if (isRaster) {
          const head = headOf(element, bitmapHead) + rasterConfig(element);
          return { head, tail: templates.bitmapTail };
        }
        const head = headOf(element, vectorHead);
        if (!isKnifeCut) return { head: `${head}${vectorConfig(element)}\n\n`, tail: templates.vectorTail };
        // Overwrites cutPressure with a depth, so it may run only once for an element: a pressure
        // of 100 becomes 4, and converting that 4 again would give -21.
        setKnifeFields(element, config);
        return { head, tail: templates.knifeTail };
      },
    });
  },

  headAndTail: (_, { config: { templates } }) => ({
    gcodeHead: templates.gCodeHead,
    gcodeTail: templates.gCodeTail,
  }),
};

/** The knife cuts beside the laser, which frames for it. */
function setKnifeParams(
  params: ParamsDraft,
  { config, deviceInfo, isWalkBorder, processingArea }: TransformOptions<FennowGcodeConfig>,
): void {
  // The element step chooses its templates by this flag, so it is false for a frame.
  params.isKnifeCut = !isWalkBorder;
  if (isWalkBorder) {
    params.openLaserStr = OPEN_LASER;
    params.transform = axes(['X', 1, processingArea.offsetX], ['Y', 1]);
    return;
  }
  const { knifeOffsetX, knifeOffsetY } = deviceInfo;
  // Adds to the offset that the draft already has. The machine's measured value goes first, even
  // if it is 0; the config's distance fills in only for null or undefined.
  params.offset.x += commandNumber(knifeOffsetX ?? config.KNIFE_OFFSET.x, 'knifeOffsetX');
  params.offset.y += commandNumber(knifeOffsetY ?? config.KNIFE_OFFSET.y, 'knifeOffsetY');
  // Uses the sum from above, so it must come after both additions. Only x moves the axis; y stays
  // in params.offset.
  params.transform = axes(['X', 1, -params.offset.x], ['Y', 1]);
}

/** How far the head goes down, in mm; undefined if the mode has no setting for it. */
function fennowFocalLength({ mode, data }: CanvasDeviceData, config: FennowGcodeConfig): number | undefined {
  const { thickness, cushion, focalLength } = data[mode]!;
  switch (mode) {
    case 'LASER_PLANE': {
      if (thickness == null) return undefined;
      // Thicker material or a higher cushion makes the way down shorter: if Z_MAX were 80, a
      // thickness of 3 on a cushion of 1 would give 76.
      return config.Z_MAX - (commandNumber(thickness, 'thickness') + commandNumber(cushion, 'cushion'));
    }
    case 'LASER_CYLINDER':
      if (focalLength == null) return undefined;
      // Here a larger setting makes the result larger by the same amount, because it is subtracted
      // twice.
      return config.Z_MAX - (config.MAX_THICKNESS_UP_FLOOR - commandNumber(focalLength, 'focalLength'));
    default:
      return 0;
  }
}

function headOf(element: ProcessElement, template: TemplateRenderer): string {
  return template({
    motionConfig: JSON.stringify({ color: element.color }),
    isCutting: element.groupKey === 'VECTOR_CUTTING',
  });
}
