/*
 * Builds laser extensions that talk to a simulated phone instead of a real one, so that a design
 * can be run through the app's own device code. Both connecting functions take their contexts from
 * the same helper, which passes on the phone's files and functions and describes the design's
 * mask, if it has one. Most lasers are looked up by name and wrapped by the fake laser, while the
 * Fennow is set up by hand because it also asks for its calibration. The offsets it is told and
 * the shift that is expected of it have to agree.
 */
import type { DeviceApis } from '@/ext-framework/contract/device-api';
import { fakeContexts } from '@/ext-framework/core/fake-ext';
import { FennowMaxExt } from '@/exts/FennowMax/device/fennow-max-ext';
import { LR330Ext } from '@/exts/LR330/lr330-ext';
import { LR360Ext } from '@/exts/LR360/lr360-ext';
import { LR380Ext } from '@/exts/LR380/lr380-ext';
import { Lr390Ext } from '@/exts/LR390/lr390-ext';
import { Lr390Class4Ext } from '@/exts/LR390-CLASS-4/lr390-class-4-ext';
import type { SabloMaxDevice } from '@/exts/laser/device/sablo-max-device';
import { SabloMaxExt } from '@/exts/laser/device/sablo-max-ext';
import { createFakeLaser } from '@/exts/laser/fake-laser';
import { fileHelperOn } from '@/sim/phone/kit/test-file-helper';
import type { TestPlatform } from '@/sim/phone/kit/test-platform';
import type { LaserDesign, Mask } from './laser-design';
import { boxAround, type Point } from './plane';

/**
 * The lasers for which the app makes the programs. The phone's native side makes those of the Gavro and the smaller Sablos.
 */
const LASERS: Record<string, typeof SabloMaxDevice> = {
  SabloMax: SabloMaxExt,
  LR330: LR330Ext,
  LR360: LR360Ext,
  LR380: LR380Ext,
  LR390: Lr390Ext,
  'LR390-CLASS-4': Lr390Class4Ext,
};

const taskManager = {
  tempTask: { gcode: 'task/gcode.txt', originalDataPath: '/AppData/task/originalData' },
  getTask: () => ({ id: '' }),
};
const utils = { storage: () => ({ get() {}, set() {} }), gtmDeviceException() {}, taskManager };

/** What the host gives an extension on this phone. */
function contextsOn(phone: TestPlatform, { mask }: Pick<LaserDesign, 'mask'>) {
  const { zqm } = phone;
  // The slicing function is called apart from its object later, so it is bound to the phone's
  // module here. Without a mask, maskInfo stays empty.
  const deviceContext = {
    ...{ appDataPath: '/AppData', version: '1.0', fileHelper: fileHelperOn(phone), zqm },
    ...{ sliceImage: zqm.sliceImage.bind(zqm), maskInfo: mask && maskInfoOf(mask) },
  };
  return { deviceContext, appContext: { utils } };
}

export const connectLaser = (
  phone: TestPlatform,
  design: Pick<LaserDesign, 'laser' | 'mask'>,
): SabloMaxDevice => createFakeLaser(LASERS[design.laser]!, contextsOn(phone, design));

/** In mm: how far a Fennow Max burns beside the usual place, at two heights. Between them the distance changes evenly. */
const CALIBRATION: Record<string, Record<'X' | 'Y' | 'Z', number>> = {
  1: { X: 0, Y: 1, Z: 0 },
  2: { X: 3, Y: 1, Z: 30 },
};
/**
 * Has to follow the table above: a height of 15 gives [1.5, 1], halfway between X 0 at Z 0 and X 3
 * at Z 30. Without a height, nothing is shifted.
 */
export const shiftAt = (height: number | null): Point => (height === null ? [0, 0] : [height / 10, 1]);

export function connectFennow(phone: TestPlatform, design: LaserDesign): FennowMaxExt {
  const ext = new FennowMaxExt(fakeContexts(contextsOn(phone, design)), 'Mobile');
  const getOffset = async ({ data }: { data: { offset: string } }) => CALIBRATION[data.offset];
  ext.apis = new Proxy(
    { getOffset },
    {
      // Calls that have no answer of their own resolve to an empty object, so the extension can go
      // on.
      get: (own, name) => Reflect.get(own, name) ?? (async () => ({})),
    },
  ) as unknown as DeviceApis;
  ext.connected = true;
  return ext;
}

export function maskInfoOf({ at: [x, y], width, height, degrees: angle, isRound, lines }: Mask) {
  // An arc that ends where it starts draws nothing, so a round mask needs two halves: with 40 by
  // 20 they run from 0, 10 to 40, 10 and back.
  const path = isRound
    ? `M0 ${height / 2}a${width / 2} ${height / 2} 0 1 0 ${width} 0a${width / 2} ${height / 2} 0 1 0 ${-width} 0Z`
    : `M0 0H${width}V${height}H0Z`;
  const { left, top, right, bottom } = boxAround(lines.flat());
  const canvasElementState = { x: left, y: top, width: right - left, height: bottom - top };
  const svgText = `<svg viewBox="0 0 ${width} ${height}"><path d="${path}"/></svg>`;
  return { x, y, width, height, angle, svgText, canvasElementState };
}
