/*
 * Writes the text that stands before and after each element in the program. elementCommands
 * compiles the templates once and returns a function that changes the element in place: it sets
 * head and tail, and may also set type, customZ and repeat. The head grows in order, from the
 * template through the moves to a block config line in a form for images or for lines. Each
 * element should pass through once, since customZ and repeat are overwritten.
 */
import { commandNumber } from '../../command-number';
import { applyTabParams } from '../../job/element-fields';
import type { ProcessElement, ProcessParams } from '../../job/types';
import { isRasterElement, powerFactor } from '../../strategies/elements';
import { compileTemplate } from '../../template';
import { BITMAP_PROCESSING_TYPES } from '../../vocabulary';
import type { LrTransformOptions } from './config';
import { AXIS_END, laserOffJumpFeed, levelMove, secondLaserShift } from './z-move';

export interface ElementPasses {
  /** All passes run in the same way, so the machine may repeat them by itself. */
  isStraight: boolean;
  /** The range as the user has set it. */
  powerRange?: [number, number];
}

/** Prepares the function that writes the commands before and after each element. */
export function elementCommands(params: ProcessParams, options: LrTransformOptions) {
  const { config, deviceInfo, isWalkBorder, blueLightCommand = 'G21' } = options;
  const { templates, PLANE_LOW_LIMIT } = config;
  const raster = { head: compileTemplate(templates.bitmapHead), tail: compileTemplate(templates.bitmapTail) };
  const vector = { head: compileTemplate(templates.vectorHead), tail: compileTemplate(templates.vectorTail) };
  const jumpFeed = laserOffJumpFeed(deviceInfo);

  return (element: ProcessElement, { isStraight, powerRange }: ElementPasses): void => {
    const type = element.processingType ?? '';
    const isRaster = isRasterElement(element);
    const template = isRaster ? raster : vector;
    const repeat = commandNumber(element.repeat, 'repeat');
    // The count goes to the templates only if the machine may repeat the passes by itself; 0 tells
    // them that it may not.
    const useV2Repeat = isStraight ? repeat : 0;
    // A missing or unknown light source counts as blue.
    const usesBlue = !['red', 'uv'].includes(element.processingLightSource ?? '');
    let head = template.head({
      enableRelative: params.enableRelative,
      lightModeCommand: usesBlue ? blueLightCommand : 'G22',
      startY: params.start.y,
      useV2Repeat,
      isWalkBorder,
      frequency: commandNumber(element.frequency, 'frequency') || 30,
      useDotMode: BITMAP_PROCESSING_TYPES.includes(type),
    });
    // A type that is already set is kept, and the choice of config line below goes by it.
    element.type ??= isRaster ? 'bitmap' : 'Vector';
    // Below the axis of a rotary attachment, images have this move in their own head. Lines and frames get it here.
    if (!isRaster && params.start.y) head += `G0Y${params.start.y}\n`;

    if (params.isMultiFocalLen && element.customZ != null) {
      const height = commandNumber(element.customZ, 'customZ');
      // A height of 0 is valid and gets a move; a negative one gets none and leaves customZ as it
      // was.
      if (height >= 0) {
        // From here on customZ is measured from the zero of the axis: a height of 5 over a work
        // plane at 10 gives 15. The check for the end of the axis has to use this sum.
        element.customZ = height + PLANE_LOW_LIMIT + (usesBlue ? 0 : secondLaserShift(options));
        if (element.customZ > AXIS_END) throw new Error(`The head can't get to a height of ${height} mm.`);
        head += levelMove(element.customZ, jumpFeed);
      }
    }
    if (element.type === 'bitmap') {
      head += rasterConfig(element, params, powerRange);
    } else {
      head += vectorConfig(element);
      applyTabParams(element);
    }

    element.head = head;
    element.tail = template.tail({ useV2Repeat });
    // If the head already holds the repeat command, a count left on the element would multiply the
    // passes, so 3 becomes 1. Without that command the 3 stays. Counts below 1 are also raised to
    // 1.
    if (repeat <= 1 || (isStraight && head.includes('G104 P'))) element.repeat = 1;
  };
}

function vectorConfig(element: ProcessElement): string {
  return `# blockConfig={"powerFactor": ${powerFactor(element)}, "isVector": true, "crossDot": false} \n`;
}

function rasterConfig(element: ProcessElement, params: ProcessParams, powerRange: unknown): string {
  const { overDist, dpi = [0, 0], bitmapMode, processingType } = element;
  // The resolution is per inch, so 254 dpi gives a density of 10; without a dpi it is 0.
  const config = {
    powerFactor: powerFactor(element),
    overDist,
    accel: params.accel,
    // Lines per millimetre.
    density: Number((dpi[0] / 25.4).toFixed(4)),
    power: powerRange,
    bitmapMode: bitmapMode || 'grayscale',
    crossDot: processingType === 'BITMAP_ENGRAVING' && params.processMode === 'CONVEYOR_EXTENSION',
    startX: params.start.x,
    isVector: false,
  };
  // Undefined values, such as a missing power range, drop out of the JSON.
  return `# blockConfig=${JSON.stringify(config)}\n`;
}
