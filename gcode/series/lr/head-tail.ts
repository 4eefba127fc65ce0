import { commandNumber } from '../../command-number';
import { loadConfig } from '../../config-loader';
import type { JobDataParser } from '../../job/data-parser';
import type { ProcessElement } from '../../job/types';
import { compileTemplate } from '../../template';
import type { LrGcodeConfig, LrTransformOptions } from './config';
import { isLongOutline, outlineLength } from './frame-power';
import { passThroughOf } from './pass-through';
import { laserOffJumpFeed, secondLaserShift } from './z-move';

/** The commands at the start and the end of a program, without the note and the accessories. */
export function buildLrHeadTail(parser: JobDataParser, options: LrTransformOptions) {
  const { config, deviceInfo, isWalkBorder, extraHead, extraTail } = options;
  const { processMode, uMultiple = 0 } = parser.source.params;
  const isCylinder = processMode === 'LASER_CYLINDER';
  const isExpand = processMode === 'CONVEYOR_EXTENSION';
  const useUAxis = isCylinder || isExpand;
  const isPassThrough = passThroughOf(options) !== undefined;
  const calibration = calibrationOf({ processMode, lights: parser.lightUsed }, options);
  const zCompensation = isWalkBorder ? 0 : calibration.zCompensation;
  if (!isWalkBorder) parser.calibration = calibrationText(calibration);

  const gcodeHead = compileTemplate(config.templates.gCodeHead)({
    isWalkBorder,
    useUAxis,
    zCompensation,
    laserOffJumpSpeed: laserOffJumpFeed(deviceInfo),
    isExpand,
    useZAxis: false,
    uSpeed: config.process.buildParams.speed[processMode],
    uMultipleCommand: isCylinder ? `M535U${uMultiple}` : null,
    calibrationCommand: calibration.conveyor,
    reset: !isWalkBorder || useUAxis ? 'G0 X0 Y0' : '',
    // For a conveyor job that was made for another model and is framed on an LR360.
    startU: 0,
    lengthFifty: isLongOutline(outlineLength(parser)),
    isPassThrough,
    ...extraHead,
  });
  const gcodeTail = compileTemplate(config.templates.gCodeTail)({
    useUAxis,
    reset: isCylinder,
    zCompensation: isShiftedAtEnd(parser) ? zCompensation : 0,
    useZAxis: false,
    isPassThrough,
    ...extraTail,
  });
  return { gcodeHead, gcodeTail };
}

/**
 * Whether the program ends in the focus of the second laser. Parts with a height of their own are burnt in the focus of
 * their own laser, also the last one.
 */
function isShiftedAtEnd({ source: { elements, params } }: JobDataParser): boolean {
  if (!params.isMultiFocalLen) return true;
  const byOrder = (one: ProcessElement, other: ProcessElement) =>
    one.layer_id! - other.layer_id! || one.priority_id! - other.priority_id!;
  const { processingLightSource = '', customZ } = [...elements].sort(byOrder).at(-1) ?? {};
  // A project may be marked for several heights although its shapes have none.
  return customZ == null || ['red', 'uv'].includes(processingLightSource);
}

type Calibrated = Pick<LrTransformOptions, 'config' | 'deviceInfo'>;

/** The values of the machine's calibrations that a program contains. */
export function calibrationOf(
  { processMode, lights }: { processMode: string; lights: Readonly<Record<string, true>> },
  options: Calibrated,
) {
  return {
    zCompensation: lights.red || lights.uv ? secondLaserShift(options) : 0,
    conveyor: processMode === 'CONVEYOR_EXTENSION' ? conveyorCalibration(options) : null,
  };
}

/** Rounded, as neither the machine nor the cloud keeps all digits. */
export const calibrationText = ({ zCompensation, conveyor }: ReturnType<typeof calibrationOf>) =>
  `${zCompensation.toFixed(3)} ${conveyor ?? ''}`;

function conveyorCalibration({ config, deviceInfo }: Calibrated): string {
  const { calibration } = config;
  // A text is still in the machine's own form.
  const deviceForm = (key: keyof typeof calibration, neutral: number) => {
    const value = deviceInfo[key] ?? neutral;
    return commandNumber(typeof value === 'number' ? calibration[key][0](value) : value, key);
  };
  return `M535U${deviceForm('ConveyorURate', 100)}\nM536U${deviceForm('ConveyorAngleCompensate', 0)}`;
}

/** The lines of a process program between its note and the head of the model. */
export function startCommands(deviceType: string, accessoryHead: string): string {
  const { startDwell } = loadConfig(deviceType) as LrGcodeConfig;
  return `${startDwell}\n${accessoryHead}`;
}
