/*
 * Decides whether a nozzle inspection may go ahead. Each check takes the printer and the options,
 * and either returns, which lets the next one run, or throws an InspectionRefusal with the key or
 * text for the user. Most are independent of each other, but checkPlate calls checkBusy again,
 * since the printer's state can change while the checks before it are awaited.
 */
import { isAtRest } from '../calibration/checks';
import { BUSY_KEY } from '../calibration/failures';
import { findBusyKey } from '../checks/busy';
import { isHeadSleeping } from '../checks/heads';
import { verifyPlateMatch } from '../checks/plates';
import {
  checkWasteTank,
  getInkNotInPlaceMessage,
  isWhiteStirCooldownBlocking,
  wasteTankMessageKeys,
} from '../checks/supplies';
import { HeadSelector, UvSku } from '../model/hardware';
import type { NozzlePlate } from '../model/nozzle-assets';
import { InspectionRefusal, type RefusalDetails } from './inspection-refusal';
import type { InspectedPrinter, NozzleInspectionOptions } from './nozzle-inspection';

const TAG = '[pv220][nozzle]';

/** By plate, the key of the text when another one is in the printer. On a roll no pattern can be printed yet. */
const mismatchKeys: Readonly<Partial<Record<NozzlePlate, string>>> = {
  big: 'device.pv220.plate_big_not_installed',
  small: 'device.pv220.plate_small_not_installed',
  dtg: 'device.pv220.pallet_dtg_mode_need_dtg',
};

type Check = (ext: InspectedPrinter, options: NozzleInspectionOptions) => void | Promise<void>;

/**
 * Returns never, so code after a call can rely on the condition being ruled out. What was found
 * goes to the log only.
 */
function refuse(
  ext: InspectedPrinter,
  reason: string,
  found: unknown,
  key: string,
  details?: RefusalDetails,
): never {
  ext.logInfo(`${TAG} ${reason}`, found);
  throw new InspectionRefusal(key, details);
}

/**
 * Looks at the options alone and asks the printer nothing. Object.hasOwn keeps inherited names
 * such as toString from passing as plates. The lookup of the key in checkPlate counts on a plate
 * that has an entry here.
 */
export const checkPlateKind: Check = (ext, { plate }) => {
  if (Object.hasOwn(mismatchKeys, plate)) return;
  const found = { plate, supported: Object.keys(mismatchKeys) };
  const note = 'big/small/dtg board supported; roll pending';
  ext.logWarn(`${TAG} unsupported plate for mobile nozzle inspection`, found, note);
  throw new InspectionRefusal('device.pv220.not_supported');
};

export const checkBusy: Check = (ext) => {
  const { currentDeviceMode = '' } = ext.deviceInfo;
  const key = findBusyKey(ext, 'clean');
  if (key) refuse(ext, 'device busy, reject inspection', { currentDeviceMode, key }, key);
};

export const checkHead: Check = (ext, { head }) => {
  const { sku } = ext.deviceInfo;
  // Choosing all heads passes on a single-head printer too, as the patterns are then picked from
  // the heads its sku has.
  if (head !== HeadSelector.HEAD2 || sku !== UvSku.SINGLE_UV) return;
  ext.logWarn(`${TAG} reject HEAD2 on SINGLE_UV sku`, { sku, head });
  throw new InspectionRefusal();
};

/** Before a calibration, all this has already been checked. */
export const supplyChecks: readonly Check[] = [
  async (ext) => {
    const waste = await checkWasteTank(ext);
    if (!waste.pass) refuse(ext, 'inspection waste check failed', waste, wasteTankMessageKeys[waste.reason]);
  },
  async (ext) => {
    const { blocked, remainSec } = await isWhiteStirCooldownBlocking(ext);
    const [reason, key] = [
      'inspection blocked by white stir cooldown',
      'device.pv220.white_stir_cooldown_toast',
    ];
    // The remaining seconds travel as an argument for the text, so the user can be told how long
    // to wait.
    if (blocked) refuse(ext, reason!, remainSec, key!, { args: { remainSec } });
  },
  async (ext, { head }) => {
    const state = await isHeadSleeping(ext, head);
    if (state.sleeping) refuse(ext, 'inspection blocked by sleeping head', state.headIndex, state.i18nKey);
  },
  async (ext) => {
    if (!(await ext.services.headTemp.isOverheatedNow())) return;
    refuse(ext, 'inspection blocked by head overheat', undefined, '', {
      text: '',
      blockedBy: 'headTempHigh',
    });
  },
  async (ext, { head }) => {
    // This text arrives ready to show, so it is passed in the details, where it takes precedence
    // over a key.
    const text = await getInkNotInPlaceMessage(ext, { head });
    if (text) refuse(ext, 'inspection blocked by ink tank presence', text, '', { text });
  },
];

export const checkPlate: Check = async (ext, options) => {
  const { plate, externalCalibrationSession: isPrepared } = options;
  const key = mismatchKeys[plate]!;
  let isThere = false;
  try {
    // If the plate can't be determined, isThere stays false and the inspection is refused like a
    // mismatch; only the log shows the difference.
    isThere = await verifyPlateMatch(ext, plate);
  } catch (error) {
    ext.logError(`${TAG} verifyPlateMatch error`, error);
  }
  if (isThere) return;
  // The user must not be told to exchange the plate if a print has begun since the first check, nor between two moves of
  // another phone.
  if (!isPrepared) {
    // Throws with its own key if the printer is busy by now. A printer that isn't busy but not at
    // rest either gets BUSY_KEY, and only one at rest gets the text about the plate. In a prepared
    // session that text comes at once.
    await checkBusy(ext, options);
    if (!(await isAtRest(ext))) throw new InspectionRefusal(BUSY_KEY);
  }
  ext.logInfo('[pv220][dtg-dtf][debug] plate mismatch', { plate, key });
  throw new InspectionRefusal(key);
};
