import type { JobDesign } from '@/ext-framework/processing/job/prepared-job';
import type { LaserDefinition } from '../definition/laser-definition';

/** Lasers or axes by name. */
export type Usage = Readonly<Record<string, true>>;

export const usageOf = (names: readonly string[]): Usage =>
  Object.fromEntries(names.map((name) => [name, true as const]));

const valuesOf = (design: JobDesign | undefined, field: string, otherwise?: string) =>
  (design?.elementsData ?? []).map(({ processingParams }) => String(processingParams[field] ?? otherwise));

/** Designs for machines with a single light don't name it. It counts as the blue one. */
export const lightsOf = (design?: JobDesign) => usageOf(valuesOf(design, 'processingLightSource', 'blue'));

/** The axes that the job moves besides those of the plane. Without a design, those of the mode count. */
export function getAxisUsed(
  { usePermissions: { uAxisMode, zAxisMode } }: Pick<LaserDefinition, 'usePermissions'>,
  design?: JobDesign,
  mode = '',
): Usage {
  const isIn = (modes: readonly string[]) => modes.includes(design?.processMode ?? mode);
  const hasRelief = valuesOf(design, 'processingType').includes('RELIEF');
  return { ...(isIn(uAxisMode) && { U: true }), ...((isIn(zAxisMode) || hasRelief) && { Z: true }) };
}
