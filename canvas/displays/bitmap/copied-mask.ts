import { isRecord } from '@/common/records';
import type { DisplayPatch } from '../../vocab/display-json';

/** For a copy of a masked picture: once released, its mask is a shape of its own, and burnt as the original was. */
export const copiedMask = ({ mask }: DisplayPatch, newId: () => string): DisplayPatch =>
  isRecord(mask) ? { mask: { ...mask, id: newId(), sourceId: mask.id } } : {};
