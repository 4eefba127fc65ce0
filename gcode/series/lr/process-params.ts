import { commandNumber } from '../../command-number';
import type { JobDataParser } from '../../job/data-parser';
import type { AxisTransform, ProcessParams } from '../../job/types';
import { rotateMultipleOf } from '../../strategies/rotate-multiple';
import type { LrTransformOptions } from './config';

/** Fills the parameters of the manifest from the model's configuration and the area of the job's mode. */
export function transformProcessParams(parser: JobDataParser, options: LrTransformOptions): void {
  const { source, platform } = parser;
  const { config, deviceData, processingArea: area, isWalkBorder, walkBorderBlueOffset } = options;
  platform.logger.info('transformProcessParams execute');
  const { overScanRequired, rollerMultiple, ...buildParams } = config.process.buildParams;
  const { mode, data } = deviceData;
  const settings = data[mode]!;

  const start = {
    x: commandNumber(area.startX, 'startX'),
    y: commandNumber(area.startY, 'startY'),
    z: 0,
  };
  const params: Partial<ProcessParams> = {
    ...buildParams,
    rotateMultiple: rotateMultipleOf(deviceData, rollerMultiple),
    size: { w: area.width, h: area.baseHeight || area.height },
    offset: { x: Math.abs(area.offsetX ?? 0), y: Math.abs(area.offsetY ?? 0) },
    start,
    processDirection: { direct: settings.scanDirection === 'bottomToTop' ? 'bottomToTop' : 'leftToRight' },
    enableAvoidSmoke: !isWalkBorder && settings.avoidSmokeModal,
  };

  switch (mode) {
    case 'LASER_PLANE':
    case 'RELIEF_PROCESS':
      params.transform = axes(['X', 1, 0], ['Y', 1, 0]);
      break;
    case 'LASER_CYLINDER': {
      params.swap_xy = 0;
      if (params.rotateMultiple) {
        params.uMultiple = Math.abs(params.rotateMultiple);
        params.rotateMultiple = (settings.rotaryAttachmentType ?? 'roller') === 'roller' ? -1 : 1;
      }
      params.transform = axes(['X', 1, 0], ['U', params.rotateMultiple ?? undefined, start.y]);
      break;
    }
    case 'CONVEYOR_EXTENSION':
      start.x = (area.baseWidth ?? 0) / 2;
      params.uMultiple = buildParams.rollerMultipleObject[mode];
      params.processDirection = { direct: 'topToBottom' };
      params.transform = axes(['U', 1, start.x], ['Y', 1, 0]);
      break;
  }
  if (walkBorderBlueOffset) shiftAxes(params.transform, walkBorderBlueOffset);

  const { size, offset } = params as ProcessParams;
  platform.logger.info(
    'transformProcessParams process params:',
    `size: ${size.w}, ${size.h}, offset: ${offset.x}, ${offset.y}, start: ${start.x}, ${start.y}`,
  );
  source.updateProcessParams(params);
}

type Axis = [targetKey: string, factor: number | undefined, offset: number];

function axes(...targets: [Axis, Axis]): AxisTransform[] {
  return targets.map(([targetKey, factor, offset], at) => ({
    originalKey: `P${at + 1}`,
    targetKey,
    factor,
    offset,
  }));
}

function shiftAxes(transform: AxisTransform[] = [], { x, y }: { x: number; y: number }): void {
  for (const axis of transform) {
    if (axis.targetKey === 'X') axis.offset -= x;
    if (axis.targetKey === 'Y') axis.offset -= y;
  }
}
