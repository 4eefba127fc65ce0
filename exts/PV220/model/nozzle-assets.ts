/*
 * Picks the archive and the folder for a nozzle inspection from the printer's SKU, the head, the
 * plate and the signs of a missing grating; it only builds names and loads nothing.
 */
import type { ValueOf } from '@/common/value-set';
import { UvSku } from './hardware';

export const NozzlePlate = { ROLL: 'roll', BIG: 'big', SMALL: 'small', DTG: 'dtg' } as const;
export type NozzlePlate = ValueOf<typeof NozzlePlate>;

const size: Readonly<Record<NozzlePlate, string>> = {
  big: 'large',
  small: 'small',
  roll: 'roll',
  dtg: 'large',
};

/** The archive with the pattern for inspecting a head. */
export function nozzleAssetZipName(sku: unknown, head: number, plate: NozzlePlate): string {
  if (head === 1) return `${size[plate]}-head1-uv1.zip`;
  // The roll keeps uv2 even on a DOUBLE_UV_DTG printer: there head 2 gets large-head2-dtg.zip for
  // the big plate, but roll-head2-uv2.zip for the roll.
  const inks = sku === UvSku.DOUBLE_UV_DTG && plate !== 'roll' ? 'dtg' : 'uv2';
  return `${size[plate]}-head2-${inks}.zip`;
}

interface GratingFlags {
  readonly deviceInfo: { readonly static?: { gratingExists?: boolean } };
  readonly reactiveData: Record<string, unknown>;
}

/** Whether this printer has no grating by which it finds its places. */
export function isGratingless({ deviceInfo, reactiveData }: GratingFlags): boolean {
  const { noRasterEnable } = (reactiveData.deviceInfo ?? {}) as { noRasterEnable?: unknown };
  // An absent gratingExists counts as a grating being there; it takes an explicit false, or
  // noRasterEnable being exactly true.
  return deviceInfo.static?.gratingExists === false || noRasterEnable === true;
}

export const nozzleAssetFolder = (ext: GratingFlags) =>
  isGratingless(ext) ? 'nozzle-inspection-gratingless' : 'nozzle-inspection';
