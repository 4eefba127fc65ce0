/*
 * Decides whether an action may start on the machine, and with which message or code it is
 * refused. A table of rules is merged with the common ones, and lists of keys, chosen by the
 * mounted head, say which rules an action has to pass. Where a list needs the inkjet head's state,
 * `beforeCheck` refreshes it first, since the rules themselves read what is stored on `ext`. The
 * temperature rule also leaves its verdict there, from which the message and the native code are
 * made afterwards. The test of the inkjet head walks through its own, shorter list.
 */
import { failureText } from '@/common/failure-text';
import { askTwice } from '@/common/timing';
import { commonCheckRules } from '@/ext-framework/core/checks/common-check-rules';
import { guardsOf } from '@/ext-framework/core/checks/guard';
import { isInTheWay } from '@/ext-framework/core/checks/last-report';
import { offerToEndMeasuring } from './device/borrowed-states';
import type { Cm420Ext } from './device/cm420-ext';
import { askRunningStatus, refuse } from './device/order-checks';
import {
  headOf,
  isBeingRecognised,
  isInkjetHead,
  isLaserHead,
  isProcessHeadMissing,
  isRedHead,
} from './heads';
import { type InkLowItem, inkLowItems } from './inkjet/printer-info';

/** In degrees Celsius. */
const TOO_HOT = { red: 40, blue: 42 };
const RED_TOO_COLD = 25;

export type LaserTempVerdict = 'tooHigh' | 'preheat';

const typeOf = (ext: Cm420Ext) => headOf(ext).type;

/**
 * A machine that doesn't answer, or answers without a state, counts as busy, so nothing is started
 * on a guess.
 */
async function isBusy(ext: Cm420Ext): Promise<boolean> {
  try {
    const { state, motion_status: isMoving, homing_status: isHoming } = await askRunningStatus(ext);
    const isFree = !isMoving && !isHoming && state && ext.isFreeIn(state);
    // Also reached while the machine moves or homes, even if its state alone would be free.
    if (!isFree) offerToEndMeasuring(ext, state);
    return !isFree;
  } catch {
    return true;
  }
}

/** Undefined when the laser may work. A head that doesn't tell its temperature may, too. */
async function judgeLaserTemperature(ext: Cm420Ext): Promise<LaserTempVerdict | undefined> {
  const type = typeOf(ext);
  const ask = () => ext.apis!.getLaserHeadTem!<{ temp?: unknown } | undefined>();
  const answer = await askTwice(ask).catch((error) => {
    ext.logWarn('the temperature is not read', failureText(error));
    return undefined;
  });
  // Rounded to tenths before comparing: for a blue laser 42.04 becomes 42 and passes, 42.06
  // becomes 42.1 and is too hot. A missing or unreadable value becomes NaN.
  const degrees = Math.round(Number.parseFloat(String(answer?.temp)) * 10) / 10;
  if (!Number.isFinite(degrees)) ext.logWarn('the head tells no temperature', answer);
  // Both limits are exclusive, so a red head works from 25 up to and including 40 degrees. NaN
  // fails both comparisons, which is how an unknown temperature lets the laser work.
  if (degrees > (isRedHead(type) ? TOO_HOT.red : TOO_HOT.blue)) return 'tooHigh';
  return isRedHead(type) && degrees < RED_TOO_COLD ? 'preheat' : undefined;
}

interface Rule {
  message: string | ((ext: Cm420Ext) => string);
  /** Answers true to refuse the action. */
  check(ext: Cm420Ext): boolean | Promise<boolean>;
  isIndependent?: boolean;
}

const table = {
  gapClose: {
    message: 'device.cm420.closeLid',
    // Hands over two sources: a fresh question to the machine and the state that was last stored.
    // `palletState` works the same way.
    check: (ext) =>
      isInTheWay(
        () => ext.readings.getLidState(),
        () => ext.deviceInfo.lidState,
      ),
  },
  palletState: {
    message: 'device.cm420.palletNotInstalled',
    check: (ext) =>
      isInTheWay(
        () => ext.readings.getPalletState(),
        () => ext.deviceInfo.palletState,
      ),
  },
  idle: { message: 'device.cm420.deviceBusy', check: isBusy },
  processHead: {
    message: 'device.cm420.installProcessHead',
    // Has to run first: the temperature is that of the head which this check finds.
    isIndependent: false,
    async check(ext) {
      // `typeOf` reads the head stored on `ext`, so the recall has to be finished before the type
      // is judged.
      await ext.head.recall();
      return isProcessHeadMissing(typeOf(ext));
    },
  },
  jobHead: {
    message: 'device.cm420.otherProcessHead',
    check: ({ processManager }) => processManager.isForAnotherHead(),
  },
  printerHead: { message: 'device.cm420.installPrinterHead', check: (ext) => !isInkjetHead(typeOf(ext)) },
  tonerInstalled: {
    message: 'device.cm420.installPrinterCartridge',
    // Compared with false on purpose: as long as the state is undefined, the rule doesn't refuse.
    // The cap and calibration rules do the same, whereas `printerHeadNotInPlace` refuses unless
    // the status is exactly CONNECTED.
    check: ({ printerInfo }) => printerInfo.tonerInstalled === false,
  },
  inkLow: { message: 'device.cm420.inkLow', check: ({ printerInfo }) => inkLowItems(printerInfo).length > 0 },
  inkCapNotInPlace: {
    message: 'device.cm420.installInkCap',
    check: ({ printerInfo }) => printerInfo.inkCapInPlace === false,
  },
  autoCoverSwitch: {
    message: 'device.cm420.manualUncap',
    // Refuses when a connected head is known not to uncap itself and its cap is still on.
    // `isCapped` is asked last, after the stored state has made the question necessary.
    check: ({ inkjet, printerInfo: { status, autoCoverSwitch } }) =>
      status === 'CONNECTED' && autoCoverSwitch === false && inkjet.isCapped(),
  },
  printerNotCalibrated: {
    message: 'device.cm420.inkjet.notCalibratedGoPc',
    check: ({ printerInfo }) => printerInfo.calibrated === false,
  },
  printerHeadNotInPlace: {
    message: 'fourColorPrinter.common.not_connected',
    check: ({ printerInfo }) => printerInfo.status !== 'CONNECTED',
  },
  processHeadInitializing: {
    message: 'device.cm420.processHeadInitializing',
    check: (ext) => isBeingRecognised(typeOf(ext)),
  },
  laserTemperature: {
    // The message is made after the check and receives nothing but `ext`, so the verdict has to
    // travel through `lastLaserTempVerdict`.
    message: ({ lastLaserTempVerdict }) =>
      lastLaserTempVerdict === 'preheat' ? 'device.cm420.redLaserPreHeat' : 'device.cm420.laserTempTooHigh',
    async check(ext) {
      // Other heads pass without being asked for a temperature.
      if (!isLaserHead(typeOf(ext))) return false;
      const verdict = await judgeLaserTemperature(ext);
      // A passing check leaves the previous verdict in place. The field therefore means something
      // only right after this rule has refused.
      if (verdict) ext.lastLaserTempVerdict = verdict;
      return verdict !== undefined;
    },
  },
} satisfies Record<string, Rule>;
type Cm420Check = keyof typeof table;

/**
 * Brings a table entry into the shape of the framework's rules. Text keys are translated when the
 * handler runs, and a rule counts as independent unless it says otherwise.
 */
const toRule = ({ message, check, isIndependent = true }: Rule) => ({
  check,
  isIndependent,
  handler: (ext: Cm420Ext) => ext.formatMsg(typeof message === 'function' ? message(ext) : message),
});
/**
 * The machine's own rules come last, so they win over a common rule with the same key.
 * `Object.fromEntries` forgets the key names, and the cast brings them back for typed access such
 * as `rules[key]`.
 */
const rules = {
  ...commonCheckRules,
  ...(Object.fromEntries(Object.entries(table).map(([key, rule]) => [key, toRule(rule)])) as Record<
    Cm420Check,
    ReturnType<typeof toRule>
  >),
};

/** These need the last state of the inkjet head. */
const inkjetChecks: readonly string[] = [
  'printerHead',
  'tonerInstalled',
  'inkLow',
  'inkCapNotInPlace',
  'printerNotCalibrated',
  'printerHeadNotInPlace',
] satisfies Cm420Check[];

type Key = Cm420Check | 'connect';
/**
 * Answers a function, so the list is picked by the head that is known at the time of the check,
 * not when this module loads.
 */
const byHead = (laser: Key[], inkjet: Key[]) => (ext: Cm420Ext) =>
  isInkjetHead(typeOf(ext)) ? inkjet : laser;

/**
 * With an inkjet head neither the lid nor a temperature is checked. For a laser `processHead`
 * stands before `laserTemperature`, which relies on the head it finds.
 */
const jobChecks = byHead(
  [
    'connect',
    'idle',
    'processHeadInitializing',
    'gapClose',
    'processHead',
    'palletState',
    'laserTemperature',
  ],
  [
    'connect',
    'idle',
    'palletState',
    'printerHead',
    'tonerInstalled',
    'inkLow',
    'autoCoverSwitch',
    'printerNotCalibrated',
  ],
);
/**
 * Leaves out `idle` and adds `jobHead`, which refuses when the job belongs to another head.
 * `inkLow` is missing too, so a colour that runs low during a job doesn't keep it from going on.
 */
const continueChecks = byHead(
  ['connect', 'gapClose', 'processHeadInitializing', 'jobHead', 'palletState', 'laserTemperature'],
  ['connect', 'jobHead', 'palletState', 'tonerInstalled', 'autoCoverSwitch'],
);
/**
 * Pausing and cancelling need no more than the connection, so an open lid or a missing pallet
 * can't keep a job from being halted.
 */
const linkChecks: Key[] = ['connect'];

export const checker = {
  device: {
    rules,
    configs: {
      uploadGCode: { keys: jobChecks },
      startProcess: { keys: jobChecks },
      pauseProcessing: { keys: linkChecks },
      continueProcess: { keys: continueChecks },
      restartProcessing: { keys: continueChecks },
      cancelProcessing: { keys: linkChecks },
    },
    async beforeCheck(ext: Cm420Ext, keys: readonly string[]): Promise<void> {
      // The laser lists contain none of these keys and skip the refresh. `autoCoverSwitch` reads
      // the same state without being listed, but both inkjet lists also hold `tonerInstalled`,
      // which triggers it. A new list with `autoCoverSwitch` alone would judge old data.
      if (!keys.some((key) => inkjetChecks.includes(key))) return;
      // A failed refresh is logged and doesn't refuse by itself: the rules then judge the state
      // that was last known.
      await ext.inkjet.refresh().catch((error) => ext.logWarn('beforeCheck', failureText(error)));
    },
  },
  data: { rules: {}, configs: {} },
};

export const { withDeviceChecks } = guardsOf<keyof typeof checker.device.configs, never, Key>();

// The codes by which the native side knows a refusal.

const codes: Readonly<Partial<Record<string, string>>> = {
  idle: 'COMMON_BUSY',
  gapClose: 'CM420_LID_OPEN',
  palletState: 'CM420_PALLET_NOT_INSTALLED',
  processHead: 'CM420_INSTALL_PROCESS_HEAD',
  jobHead: 'CM420_INSTALL_PROCESS_HEAD',
  processHeadInitializing: 'CM420_PROCESS_HEAD_INITIALIZING',
  printerHead: 'CM420_INSTALL_PRINTER_HEAD',
  tonerInstalled: 'CM420_TONER_NOT_INSTALLED',
  autoCoverSwitch: 'CM420_MANUAL_UNCAP',
  printerNotCalibrated: 'CM420_PRINTER_NOT_CALIBRATED',
};

export function codeOfCheck(
  key: string,
  { printerInfo, lastLaserTempVerdict }: Pick<Cm420Ext, 'printerInfo' | 'lastLaserTempVerdict'>,
): string | undefined {
  if (key === 'inkLow') {
    const [low] = inkLowItems(printerInfo);
    // The first low colour is appended, so 'cyan' gives CM420_INK_LOW_CYAN. If no colour is low
    // any more, the filter drops the empty part and CM420_INK_LOW remains.
    return ['CM420_INK_LOW', low?.color.toUpperCase()].filter(Boolean).join('_');
  }
  if (key === 'laserTemperature') {
    // Reads the same verdict as the rule's message, so that text and code name the same reason.
    return lastLaserTempVerdict === 'preheat' ? 'CM420_RED_LASER_PREHEAT' : 'CM420_LASER_TEMP_TOO_HIGH';
  }
  // Undefined for a rule without a code, such as `inkCapNotInPlace`. The own-property check keeps
  // a key like 'toString' from finding something inherited.
  return Object.hasOwn(codes, key) ? codes[key] : undefined;
}

// The checks before a test of the inkjet head.

const testChecks: [key: Key, type: 'info' | 'warning', message: string][] = [
  ['connect', 'info', 'device.status.please_connect_device'],
  ['idle', 'warning', 'device.cm420.deviceBusy'],
  ['processHeadInitializing', 'info', 'device.cm420.processHeadInitializing'],
  ['printerHeadNotInPlace', 'info', 'fourColorPrinter.common.not_connected'],
  ['tonerInstalled', 'info', 'device.cm420.installPrinterCartridge'],
];

/** Answers the colours that run out, so that the user can decide. */
export async function runPrinterTestPreChecks(
  ext: Cm420Ext,
  { acknowledgeInkLow = false }: { acknowledgeInkLow?: boolean } = {},
): Promise<InkLowItem[]> {
  await ext.inkjet.refresh().catch((error) => ext.logWarn('head test', failureText(error)));
  // Checked one after the other in the order of the table, each with its own message and type in
  // place of the rule's handler.
  for (const [key, type, message] of testChecks) {
    if (await rules[key].check(ext)) refuse(ext, message, type);
  }
  const low = acknowledgeInkLow ? [] : inkLowItems(ext.printerInfo);
  // As long as low colours are reported, the cap isn't checked. It is once the caller comes back
  // with `acknowledgeInkLow`, which empties the list.
  if (!low.length && (await rules.inkCapNotInPlace.check(ext))) {
    refuse(ext, 'fourColorPrinter.installCap.ink_cap_not_removed', 'info');
  }
  return low;
}
