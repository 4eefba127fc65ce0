import { LateWork } from '@/ext-framework/core/runs/late-work';
import { UvDeviceState } from '../model/device-states';
import type { UvPrinter } from '../uv-printer';

type Printer = Pick<UvPrinter, 'deviceInfo' | 'turns'>;

const moving: readonly unknown[] = [UvDeviceState.MOTION, UvDeviceState.SCAN];
const works = new WeakMap<Printer, LateWork>();

/** What the printer was told to do with its head, and may begin behind its stop. */
export function headWorkOf(ext: Printer): LateWork {
  const isMoving = () => moving.includes(ext.deviceInfo.currentDeviceMode);
  const work = works.get(ext) ?? new LateWork(isMoving, () => ext.turns.count);
  works.set(ext, work);
  return work;
}
