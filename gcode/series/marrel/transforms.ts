/*
 * Turns the settings of a Marrel job into parameters, elements, and head and tail. The three steps
 * share parser.source.params: processParams stores focal length, pump settings and axes there, and
 * the other two read them, so it has to come first. Jobs on a curved surface take a path of their
 * own in both later steps, with bare element heads and the curve templates around them. The
 * helpers below turn stored settings into machine values and into text for the head.
 */
import { commandNumber } from '../../command-number';
import { accessoryGcode } from '../../job/accessories';
import type { CanvasDeviceData, ProcessElement, ProcessParams } from '../../job/types';
import { fillElements } from '../../strategies/elements';
import { axes, fillProcessParams } from '../../strategies/process-params';
import type { SeriesTransforms } from '../../strategies/transforms';
import { compileTemplate } from '../../template';
import { MotionColor } from '../../vocabulary';
import type { MarrelGcodeConfig } from './config';
import { withConfig } from './element-config';
import { marrelFocalLength } from './focal-length';

/** How far the rotary axis turns for each millimetre of the design: on its rollers, and on the conveyor. */
const ROLLER_FACTOR = -0.6;
const CONVEYOR_FACTOR = -3.02;

const CURVE_MOTION = `{"color": ${MotionColor.VECTOR_ENGRAVING}}`;

export const marrelTransforms: SeriesTransforms<MarrelGcodeConfig> = {
  processParams(parser, options) {
    const { config, deviceData, deviceInfo, processingArea: area } = options;
    const { offsetX = 0, offsetY = 0 } = area;
    const { Z_MAX, MAX_THICKNESS_UP_FLOOR, SAFE_DISTANT } = config;
    fillProcessParams(parser, options, (params) => {
      const { start, offset, processDirection } = params;
      params.focalLen = marrelFocalLength(deviceData, Z_MAX, MAX_THICKNESS_UP_FLOOR);
      // airPumpValues takes this apart without a check, so it has to be an object even when the
      // device has no pump settings.
      params.airPumpConfig = deviceInfo.airPumpConfig ?? {};
      params.isFinishReset = deviceInfo.isFinishReset ?? false;
      params.deviceData = deviceData;
      switch (deviceData.mode) {
        case 'CURVE_PROCESS':
          params.z_max = Z_MAX - SAFE_DISTANT;
          params.transform = axes(['X', 1, offsetX], ['Y', 1, offsetY]);
          break;
        case 'LASER_PLANE':
        case 'FREE_PLANE':
          params.transform = axes(['X', 1, offsetX], ['Y', 1, offsetY]);
          break;
        case 'LASER_CYLINDER':
          processDirection.direct = 'topToBottom';
          params.swap_xy = 1;
          // A missing factor is left alone, since dividing it would give NaN. A factor of 0.6
          // becomes -1.
          if (params.rotateMultiple) params.rotateMultiple /= ROLLER_FACTOR;
          params.transform = axes(['U', params.rotateMultiple, start.x], ['X', 1, offsetY]);
          // The distance along x now counts as y. This replaces the start object, while the local
          // start still refers to the old one, whose x the line above uses as the offset of U.
          params.start = { x: 0, y: Math.abs(start.x + offset.x - area.height), z: 0 };
          // The offset is already part of the new y, so it is cleared only after that has been
          // worked out; otherwise it would count twice.
          offset.x = 0;
          break;
        case 'LASER_CONVEYOR_FEEDER':
          start.y = commandNumber(area.startY, 'startY');
          // The sum is stored with its sign turned, and the U axis below gets it with the sign
          // turned back. With a startY of 192 and an offset of 0, offset.y becomes -192 and the
          // axis gets 192.
          offset.y = -(start.y + offset.y);
          params.rotateMultiple = CONVEYOR_FACTOR;
          params.transform = axes(['X', 1, offsetX], ['U', CONVEYOR_FACTOR, -offset.y]);
          break;
      }
    });
  },

  elements(parser, options) {
    const { templates } = options.config;
    const { params } = parser.source;
    const { enableRelative, start } = params;
    // No focal length is handed on in this branch, unlike in the one below.
    if (isCurved(params)) {
      // The head of the program replaces those of its elements.
      const commands = (element: ProcessElement, isRaster: boolean) => ({
        head: withConfig('', element, isRaster),
        tail: '',
      });
      fillElements(parser, options, { isGrayAtPeak: true, commands });
      return;
    }

    // The pump value is part of the head's text, so cutting and engraving need a vector head each,
    // though both come from one template. Raster elements share the engraving value.
    const pump = airPumpValues(params);
    const bitmapHead = compileTemplate(templates.bitmapHead);
    const vectorHead = compileTemplate(templates.vectorHead);
    const rasterHead = bitmapHead({ enableRelative, startY: start.y, airPumpValue: pump.engrave });
    const cuttingHead = vectorHead({ airPumpValue: pump.cut });
    const engravingHead = vectorHead({ airPumpValue: pump.engrave });
    fillElements(parser, options, {
      isGrayAtPeak: true,
      focalLen: params.focalLen as number | undefined,
      commands(element, isRaster) {
        // Anything but VECTOR_CUTTING that isn't raster gets the pump value for engraving.
        const pathHead = element.processingType === 'VECTOR_CUTTING' ? cuttingHead : engravingHead;
        return {
          head: withConfig(isRaster ? rasterHead : pathHead, element, isRaster),
          tail: isRaster ? templates.bitmapTail : templates.vectorTail,
        };
      },
    });
  },

  headAndTail(parser, { config: { templates }, deviceData, deviceInfo }) {
    const { params } = parser.source;
    const accessoriesConfig = accessoryGcode(deviceInfo, parser.platform.storage).head;
    if (isCurved(params)) {
      const airPumpValue = airPumpValues(params).engrave;
      // Head and tail are filled from the same values, so a placeholder that stands in both gets
      // the same text.
      const values = { airPumpValue, motionConfig: CURVE_MOTION, accessoriesConfig, resetU: false };
      return {
        gcodeHead: compileTemplate(templates.curveHead)(values),
        gcodeTail: compileTemplate(templates.curveTail)(values),
      };
    }
    return {
      gcodeHead: compileTemplate(templates.gCodeHead)({
        ...params,
        gWorkInfo: compileTemplate(templates.gWorkInfo)(workingInfo(deviceData, params)),
        isFeeder: params.processMode === 'LASER_CONVEYOR_FEEDER',
        accessoriesConfig,
      }),
      gcodeTail: compileTemplate(templates.gCodeTail)({ isFinishReset: params.isFinishReset }),
    };
  },
};

/**
 * Asks the parameters and not the device data, so elements and headAndTail decide alike from the
 * parser alone.
 */
const isCurved = ({ processMode }: ProcessParams) => processMode === 'CURVE_PROCESS';

/** Converts the settings in percent to those of the machine, which go up to 255. */
function airPumpValues({ airPumpConfig }: ProcessParams): { cut: number; engrave: number } {
  const { cut, engrave } = airPumpConfig as { cut?: unknown; engrave?: unknown };
  // A missing setting counts as 100 percent, so the pump then runs at 255; 40 percent gives 102.
  const toMachine = (percent: unknown) => Math.round(commandNumber(percent ?? 100, 'airPumpConfig') * 2.55);
  return { cut: toMachine(cut), engrave: toMachine(engrave) };
}

/** How the job was set up; speed and power are those of its first display. */
function workingInfo({ mode, data, displays }: CanvasDeviceData, { focalLen }: ProcessParams) {
  // Takes the first display in the order of the map; an empty map gives undefined and ends the job
  // with the error below.
  const [display] = displays.values();
  if (!display) throw new Error('The job has no displays.');
  // A display without parameters for its own processing type gives no speed or power, and both
  // then appear as null.
  const { speed, power } = display.data[display.processingType]?.parameter.customize ?? {};
  const values = { material: data[mode]!.material, focalLen, speed, power };
  // Only mode goes into the comment as it is; the other values pass through jsonText, which also
  // escapes line breaks.
  const texts = Object.entries(values).map(([name, value]) => [name, jsonText(value)]);
  return { mode, ...Object.fromEntries(texts) };
}

/** Stored numbers may be texts; any other text is quoted, as it could end the comment that it stands in. */
function jsonText(value: unknown): string {
  // A blank text must not reach Number, which would make 0 of it. It stays a text and is quoted.
  const number = typeof value === 'string' && value.trim() ? Number(value) : Number.NaN;
  // The text "5" gives 5, "oak" gives "oak" in quotes, and a missing value gives null. A value
  // that is a number already takes the NaN way too and is written unchanged.
  return JSON.stringify(Number.isNaN(number) ? (value ?? null) : number);
}
