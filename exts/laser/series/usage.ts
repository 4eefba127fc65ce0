import type { ProcessMode } from '@/ext-framework/contract/processing';
import type { LaserDefinition } from '../definition/laser-definition';

/** The axes that a job of the mode moves beside those of the plane. */
export function getAxisUsed(
  { usePermissions: { uAxisMode, zAxisMode } }: Pick<LaserDefinition, 'usePermissions'>,
  mode?: ProcessMode,
  hasRelief = false,
): Record<string, true> {
  const isIn = (modes: readonly ProcessMode[]) => modes.some((allowed) => allowed === mode);
  return { ...(isIn(uAxisMode) && { U: true }), ...((isIn(zAxisMode) || hasRelief) && { Z: true }) };
}
