import { isRecord } from '@/common/records';
import type { DisplayPatch } from '../../vocab/display-json';

/**
 * New ids for the mask of a copied picture. If the mask is released later, it gets the laser settings of the original's
 * mask.
 */
export const copiedMask = ({ mask }: DisplayPatch, newId: () => string): DisplayPatch =>
  isRecord(mask) ? { mask: { ...mask, id: newId(), sourceId: mask.id } } : {};
