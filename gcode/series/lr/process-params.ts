/*
 * Sets the start, the transform and the multiples of the axes by the job's mode, in a callback to
 * the shared `fillProcessParams`. A mode whose attachment the machine lacks is refused before
 * that. The offset of the blue laser is applied last, as each mode assigns a new transform and
 * would drop an earlier shift.
 */
import { commandNumber } from '../../command-number';
import type { JobDataParser } from '../../job/data-parser';
import type { AxisTransform } from '../../job/types';
import { axes, fillProcessParams } from '../../strategies/process-params';
import type { LrTransformOptions } from './config';
import { passThroughOf } from './pass-through';

/** These modes turn an attachment. A machine without an area for them doesn't have it. */
const U_AXIS_MODES = ['LASER_CYLINDER', 'CONVEYOR_EXTENSION'];

/** Fills the parameters of the manifest from the model's configuration and the area of the job's mode. */
export function transformProcessParams(parser: JobDataParser, options: LrTransformOptions): void {
  const { config, deviceData, processingArea: area, isWalkBorder } = options;
  const { walkBorderBlueOffset = passThroughOf(options)?.offset } = options;
  const { mode, data } = deviceData;
  if (U_AXIS_MODES.includes(mode) && area.key !== mode) {
    throw new Error(`the machine has no attachment for ${mode}`);
  }
  const settings = data[mode]!;

  fillProcessParams(parser, options, (params) => {
    const { start, processDirection } = params;
    start.y = commandNumber(area.startY, 'startY');
    params.processDirection = { direct: processDirection.direct };
    params.enableAvoidSmoke = !isWalkBorder && settings.avoidSmokeModal;
    switch (mode) {
      case 'LASER_PLANE':
      case 'RELIEF_PROCESS':
        params.transform = axes(['X', 1], ['Y', 1]);
        break;
      case 'LASER_CYLINDER':
        params.swap_xy = 0;
        // The sign of the multiple is not used: on a roller, -2 gives a `uMultiple` of 2 and a
        // direction of -1, on other attachments 2 and 1. The size has to be read first, as the
        // direction then overwrites it.
        if (params.rotateMultiple) {
          params.uMultiple = Math.abs(params.rotateMultiple);
          params.rotateMultiple = (settings.rotaryAttachmentType ?? 'roller') === 'roller' ? -1 : 1;
        }
        params.transform = axes(['X', 1], ['U', params.rotateMultiple, start.y]);
        break;
      case 'CONVEYOR_EXTENSION':
        // The conveyor takes the place of X and starts from the middle of the base: a width of 400
        // gives 200, a missing one 0.
        start.x = (area.baseWidth ?? 0) / 2;
        params.uMultiple = config.process.buildParams.rollerMultipleObject[mode];
        params.processDirection = { direct: 'topToBottom' };
        params.transform = axes(['U', 1, start.x], ['Y', 1]);
        break;
    }
    if (walkBorderBlueOffset) shiftAxes(params.transform, walkBorderBlueOffset);
  });
}

function shiftAxes(transform: AxisTransform[] = [], { x, y }: { x: number; y: number }): void {
  // The axis U is left alone, so a job on the conveyor is shifted in Y only.
  for (const axis of transform) {
    if (axis.targetKey === 'X') axis.offset -= x;
    if (axis.targetKey === 'Y') axis.offset -= y;
  }
}
