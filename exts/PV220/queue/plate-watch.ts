import { watch, watchEffect } from 'vue';
import { isSameData } from '@/common/plain-data';
import { StoredRecords } from '../../printer-core/stored-records';
import { hasRotary, isKnownPallet } from '../checks/plates';
import { UvDeviceState } from '../model/device-states';
import type { PalletKind } from '../model/hardware';
import type { UvPrinter } from '../uv-printer';

type Keeper = Pick<UvPrinter, 'deviceInfo' | 'instanceId' | 'storage' | 'logWarn'>;

/**
 * Modes in which a print has begun. A pause doesn't tell that, as an opened lid may have the printer pause before a print.
 */
const begunModes: readonly unknown[] = [UvDeviceState.WORK_PLAY, UvDeviceState.WORK_DRYING];

/** Notes whether something else may have come to lie in the printer: the lid is or was open, or the plate is another one. */
export function watchPlate(ext: Pick<UvPrinter, 'deviceInfo'>, isTouched = false) {
  const { pallet: before } = ext.deviceInfo;
  const plate = { isTouched, end: () => {} };
  const isOther = () => {
    const { lid, pallet = before } = ext.deviceInfo;
    return lid === true || (before !== undefined && pallet !== before);
  };
  plate.end = watch(
    isOther,
    (isNow) => {
      plate.isTouched ||= isNow;
    },
    { immediate: true, flush: 'sync' },
  );
  return plate;
}

/** The result answers whether another plate has been put in since this call. */
export function notePlate(ext: Pick<UvPrinter, 'deviceInfo'>): () => boolean {
  const { pallet } = readBed(ext);
  return () => differs(pallet, readBed(ext).pallet);
}

/** Watches what is done in the printer between the order of a print and its beginning. */
export class PlateAhead {
  /** Stored, as another plate may be put in while the link is lost or the app is closed. */
  private readonly kept: StoredRecords<Bed & { id: string }>;

  constructor(private readonly ext: Keeper) {
    this.kept = new StoredRecords(ext, 'plateAhead');
  }

  private keep(record: Bed & { id: string }): void {
    for (const { id } of this.kept.all) this.kept.remove(id);
    this.kept.put(record);
  }

  /**
   * Watches until the printer has begun the print, which it may prepare for long, or the link is lost. Calls back with true
   * when the lid is opened or the plate is exchanged before that. `isAgain` continues the watch after a lost link.
   */
  watch(id: string, onOver: (isOpened: boolean) => void, isAgain = false): void {
    if (!isAgain) this.keep({ id });
    let before = this.kept.all.find((record) => record.id === id)?.pallet;
    const isExchanged = () => {
      const { pallet } = readBed(this.ext);
      if (before === undefined && pallet !== undefined) {
        before = pallet;
        this.keep({ id, pallet });
      }
      return differs(before, pallet);
    };
    const findEnd = () => {
      const { lid, currentDeviceMode, localConnected } = this.ext.deviceInfo;
      if (begunModes.includes(currentDeviceMode) || localConnected === false) return 'begun';
      return lid === true || isExchanged() ? 'opened' : undefined;
    };
    const end = findEnd();
    if (end) {
      onOver(end === 'opened');
      return;
    }
    const stop = watch(
      findEnd,
      (now) => {
        stop();
        onOver(now === 'opened');
      },
      { flush: 'sync' },
    );
  }
}

/** What lies in the printer, as far as the printer has told that. */
interface Bed {
  pallet?: PalletKind;
  hasRotary?: boolean;
}

/** A value that the printer has not told doesn't count as a change. */
const differs = <T>(was?: T, is?: T) => was !== undefined && is !== undefined && was !== is;

function readBed({ deviceInfo }: Pick<UvPrinter, 'deviceInfo'>): Bed {
  const { pallet } = deviceInfo;
  const isRotaryIn = hasRotary(deviceInfo);
  return {
    ...(isKnownPallet(pallet) && { pallet }),
    ...(isRotaryIn !== undefined && { hasRotary: isRotaryIn }),
  };
}

/**
 * Notes the plate while a print is at work. The result answers whether another plate is there now, or the rotary attachment
 * was put in or taken out: the heads would strike what is higher. This is stored, as a paused print may outlast the app.
 */
export function watchPrintedPlate(ext: Keeper): (taskId: string) => boolean {
  const printed = new StoredRecords<Bed & { id: string }>(ext, 'printedPlate');
  watchEffect(
    () => {
      const { currentDeviceMode, taskId } = ext.deviceInfo;
      if (currentDeviceMode !== UvDeviceState.WORK_PLAY || !taskId) return;
      const [last] = printed.all;
      const before = last?.id === taskId ? last : undefined;
      const now = { ...before, ...readBed(ext), id: taskId };
      // An attachment that is unplugged while it turns still lies in the printer.
      if (before?.hasRotary) now.hasRotary = true;
      if (isSameData(now, before)) return;
      if (last) printed.remove(last.id);
      printed.put(now);
    },
    { flush: 'sync' },
  );
  return (taskId) => {
    const last = printed.all.find(({ id }) => id === taskId);
    const bed = readBed(ext);
    return differs(last?.pallet, bed.pallet) || differs(last?.hasRotary, bed.hasRotary);
  };
}
