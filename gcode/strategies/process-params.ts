import { commandNumber } from '../command-number';
import type { BuildParams } from '../device-config';
import type { JobDataParser } from '../job/data-parser';
import type { AxisTransform, ProcessParams } from '../job/types';
import { rotateMultipleOf } from './rotate-multiple';
import type { TransformOptions } from './transforms';

/** The parameters of a manifest on their way through the transform of a series. */
export type ParamsDraft = Partial<ProcessParams> &
  Pick<ProcessParams, 'size' | 'offset' | 'start'> & { processDirection: { direct: string; angle?: number } };

/**
 * Fills the parameters of the manifest from the model's configuration and the area of the job's mode. The series sets its
 * axes, and whatever its machines need differently.
 */
export function fillProcessParams(
  parser: JobDataParser,
  options: TransformOptions<{ process: { buildParams: BuildParams } }>,
  adapt: (params: ParamsDraft) => void,
): void {
  const { source, platform } = parser;
  const { config, deviceData, deviceInfo, processingArea: area } = options;
  platform.logger.info('transformProcessParams execute');
  const { overScanRequired, rollerMultiple, accel, ...buildParams } = config.process.buildParams;
  const isUpwards = deviceData.data[deviceData.mode]!.scanDirection === 'bottomToTop';
  const params: ParamsDraft = {
    ...buildParams,
    accel: accelOf(accel, deviceInfo.power),
    rotateMultiple: rotateMultipleOf(deviceData, rollerMultiple),
    size: { w: area.width, h: area.baseHeight || area.height },
    offset: { x: Math.abs(area.offsetX ?? 0), y: Math.abs(area.offsetY ?? 0) },
    start: { x: commandNumber(area.startX, 'startX'), y: 0, z: 0 },
    processDirection: { direct: isUpwards ? 'bottomToTop' : 'leftToRight', angle: 0 },
  };
  adapt(params);

  const { size, offset, start } = params;
  platform.logger.info(
    'transformProcessParams process params:',
    `size: ${size.w}, ${size.h}, offset: ${offset.x}, ${offset.y}, start: ${start.x}, ${start.y}`,
  );
  source.updateProcessParams(params);
}

function accelOf(accel: BuildParams['accel'], power: unknown): number {
  if (typeof accel === 'number') return accel;
  return accel.list.find(({ key }) => key === Number(power))?.value ?? accel.defaultValue;
}

type Axis = [targetKey: 'X' | 'Y' | 'U', factor?: number | null, offset?: number];

/** The machine's axis for each axis of the drawing. */
export function axes(...targets: [Axis, Axis]): AxisTransform[] {
  return targets.map(([targetKey, factor, offset = 0], at) => ({
    originalKey: `P${at + 1}`,
    targetKey,
    factor: factor ?? undefined,
    offset,
  }));
}
