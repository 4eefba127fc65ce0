import { commandNumber } from '@/gcode/command-number';
import { applyTabParams, assertLit } from '@/gcode/job/element-fields';
import { type BacklashRow, interpolateBacklash, round3 } from '@/gcode/job/element-values';
import type { AxisTransform, ProcessElement, ProcessParams } from '@/gcode/job/types';
import { compileTemplate, type TemplateRenderer } from '@/gcode/template';
import { MAX_THICKNESS } from '../heads/head-table';
import { templates } from './templates';

interface ElementProfile {
  head: TemplateRenderer;
  tail: TemplateRenderer;
  elementType: 'Vector' | 'bitmap';
  needBacklash: boolean;
  /** The command that steadies a machine that shakes. */
  shakeCommand: string;
  /** The air assist's setting for elements of this kind. */
  airAssistKey: 'airAssistCut' | 'airAssistGrave';
}

const vector = {
  head: compileTemplate(templates.laserVectorHead),
  tail: compileTemplate(templates.laserVectorTail),
  elementType: 'Vector',
  needBacklash: false,
  shakeCommand: 'M4021 S2',
} as const;
const raster = {
  head: compileTemplate(templates.bitmapHead),
  tail: compileTemplate(templates.bitmapTail),
  elementType: 'bitmap',
  needBacklash: true,
  shakeCommand: 'M4021 S1',
} as const;

/** By processing type. Elements of other types are treated like the first element of their job. */
export const processTypeGcodeProfiles: Readonly<Partial<Record<string, ElementProfile>>> = {
  VECTOR_CUTTING: { ...vector, airAssistKey: 'airAssistCut' },
  VECTOR_ENGRAVING: { ...vector, airAssistKey: 'airAssistGrave' },
  BITMAP_ENGRAVING: { ...raster, airAssistKey: 'airAssistGrave' },
  FILL_VECTOR_ENGRAVING: { ...raster, airAssistKey: 'airAssistGrave' },
};

export interface ElementMachine {
  accel: number;
  /** The thickness of the material in mm, as the project has it; undefined if the user has set none. */
  focalLen?: unknown;
  backlash: readonly BacklashRow[];
  accessoriesConfig: string;
  /** The air assist's gears by their setting; undefined without an air assist. */
  airAssist?: Partial<Record<ElementProfile['airAssistKey'], unknown>>;
  /** The machine is known to shake. */
  isShaking?: boolean;
  isWalkBorder: boolean;
}

const DEFAULT_DPI = 25.4;
const MIN_OVER_TRAVEL = 10;
/** In mm/s. Projects for other lasers may have 10 000, which this head would only reach after 25 m. */
const TOP_SPEED = 400;
/** How far the head may sink below the focus, and rise above it, in mm. */
const SINKING_RANGE = 4;
const SHAKE_TAIL = 'M4021 S1';

/** Gives every element of the manifest its height, its motion and the commands around it. */
export function prepareElements(
  { elements, params }: { elements: ProcessElement[]; params: ProcessParams },
  machine: ElementMachine,
): void {
  const cutting = processTypeGcodeProfiles.VECTOR_CUTTING!;
  const common = processTypeGcodeProfiles[elements[0]?.processingType ?? ''] ?? cutting;
  const offset = axisOffsets(params.transform);
  for (const element of elements) {
    const known = processTypeGcodeProfiles[element.processingType ?? 'VECTOR_CUTTING'];
    const profile = known ?? common;
    if (!known) assertLit(element);
    element.type ||= profile.elementType;
    if (element.bitmapMode === 'grayscale') element.powerMinMaxRange ??= [0, element.power ?? 0];
    element.processDirection = params.processDirection && { ...params.processDirection };
    // A relief from another machine's project needs the job's height, too.
    if (known || !machine.isWalkBorder) setHeight(element, machine);

    const speed = (element.speed ?? 0) / 60;
    if (profile.needBacklash) element.backlashValue = interpolateBacklash(machine.backlash, speed);
    element.overDist = calcOverDist(Math.min(speed, TOP_SPEED), machine.accel);
    applyTabParams(element);
    element.head = headOf(profile, machine) + blockConfig(element, profile, machine.accel, offset);
    element.tail = profile.tail({ shakeTailConfig: SHAKE_TAIL });
    if (!machine.isWalkBorder) element.center = centreOf(element);
  }
}

export const calcOverDist = (speed: number, accel: number): number =>
  Math.max(speed ** 2 / accel / 2, MIN_OVER_TRAVEL);

function axisOffsets(transform: readonly AxisTransform[] = []): Record<string, number> {
  return Object.fromEntries(transform.map(({ targetKey, offset }) => [targetKey.toLowerCase(), offset]));
}

/** Sets how far the head goes down for the element. */
function setHeight(element: ProcessElement, { focalLen: stored, isWalkBorder }: ElementMachine): void {
  const focalLen = commandNumber(stored, 'focalLen');
  element.z = isWalkBorder ? 0 : focalLen;
  applyCuttingDrop(element, focalLen);
  applyDefocus(element, focalLen);
  // Projects for other machines, or typing errors, may lead to heights that would drive the head into the material.
  const lowest = Math.min(focalLen, MAX_THICKNESS) + SINKING_RANGE;
  if (Number(element.z) > lowest) throw new Error(`the head can't go down to ${element.z}`);
  // Against its upper stop the head would lose its zero, and from then on stand too low.
  element.z = Math.max(0, Number(element.z));
}

/** An engraving may be out of focus on purpose. */
function applyDefocus(element: ProcessElement, focalLen: number): void {
  const { defocus, defocus_distance: distance, processingType = '' } = element;
  const canDefocus = ['VECTOR_ENGRAVING', 'FILL_VECTOR_ENGRAVING'].includes(processingType);
  if (defocus === true && canDefocus) {
    element.z = Math.max(0, focalLen - commandNumber(distance, 'defocus_distance'));
  }
}

/**
 * A deep cut begins lower, or goes down step by step. Engravings may have these values, too, if they were once selected
 * together with cuts, but don't use them.
 */
function applyCuttingDrop(element: ProcessElement, focalLen: number): void {
  const { cuttingDrop, processingType = 'VECTOR_CUTTING' } = element;
  if (cuttingDrop !== true || processingType !== 'VECTOR_CUTTING') return;
  element.descent_sect_head = 'G0Z%.3f\n';
  const drop = (name: string) => commandNumber(element[name] ?? 0, name);
  if (element.sinkingMethod === 'one') element.z = focalLen + drop('cuttingDropValue');
  if (element.sinkingMethod !== 'step') return;
  element.z = focalLen + drop('firstCuttingDropValue');
  const steps = {
    descent_per_step: element.descentPerStep,
    descent_interval: element.descentIntervalDescent,
    descent_min_z: focalLen - SINKING_RANGE,
    descent_max_z: focalLen + SINKING_RANGE,
  };
  for (const [name, value] of Object.entries(steps)) if (value != null) element[name] = value;
}

function headOf(profile: ElementProfile, machine: ElementMachine): string {
  const { isWalkBorder, accessoriesConfig, airAssist, isShaking } = machine;
  const gear = airAssist?.[profile.airAssistKey];
  return profile.head({
    isWalkBorder,
    accessoriesConfig,
    // An unknown gear must not become 0, as the cut would then run without air.
    airAssistGear: gear == null ? undefined : commandNumber(gear, profile.airAssistKey),
    shakeHeadConfig: isShaking ? profile.shakeCommand : '',
    gear: '',
  });
}

/** The line that tells the machine how the element is burnt. It reads the fields in this order. */
function blockConfig(
  element: ProcessElement,
  { elementType }: ElementProfile,
  accel: number,
  offset: Record<string, number>,
): string {
  const { overDist, powerMinMaxRange, bitmapMode } = element;
  const power = element.power ?? 0;
  const powerFactor = round3(power / 1000);
  const config =
    elementType === 'bitmap'
      ? {
          powerFactor,
          overDist,
          accel,
          density: Number((dpiOf(element, 0) / DEFAULT_DPI).toFixed(4)),
          power: powerMinMaxRange ?? [0, power],
          bitmapMode: bitmapMode || 'grayscale',
          crossDot: false,
          startX: 0,
          isVector: false,
          offset,
          useOffset: true,
        }
      : { powerFactor, isVector: true, crossDot: false, offset, useOffset: true };
  return `# blockConfig=${JSON.stringify(config)}\n`;
}

function dpiOf({ dpi }: ProcessElement, axis: 0 | 1): number {
  const value = Number(dpi?.[axis]);
  return value > 0 ? value : DEFAULT_DPI;
}

/** Images are measured in pixels. */
function centreOf(element: ProcessElement): { x: number; y: number } {
  const { x, y, width = 0, height = 0 } = element;
  const half = (size: number, axis: 0 | 1) => size / 2 / (dpiOf(element, axis) / DEFAULT_DPI);
  const rounded = (value: number) => Number(value.toFixed(2));
  return { x: rounded(x + half(width, 0)), y: rounded(y + half(height, 1)) };
}
