/*
 * Holds, for each busy state that the printer can report, its text, whether something moves, the
 * operations that it blocks and the alert that can switch it off. All of this is written once, in
 * `busyStates`; the lookups below are derived from it when the module loads, so a new state needs
 * only one new row there. The blocking table turns the rows round, from state to operations into
 * operation to states. Only the link from alarms to states is kept by hand.
 */
import type { FilmInfo } from '../film-info';
import { FilmOperation } from './operations';

/**
 * One row of the table below. A missing `moves` or `alert` leaves the state out of the lookup made
 * from that field.
 */
interface BusyState {
  /** Its text, below "device.pv210." */
  text: string;
  /**
   * What is refused during the state. A list written out here is taken as it is; only `allBut`
   * leaves out the operations that are never blocked.
   */
  blocks: readonly FilmOperation[];
  /** Something moves or is hot, so the user must not reach into the printer. */
  moves?: true;
  /** The alert that the user can switch off. Then, without native screens, the state blocks nothing. */
  alert?: keyof FilmInfo;
}

/**
 * `allBut` drops these from its result and no handwritten list names them, so their entries in
 * `busyBlockingTable` are empty arrays.
 */
const neverBlocked: readonly FilmOperation[] = [
  'batchPrint',
  'BUSY_ALIGN_CALIBRATION',
  'inkStackCalibration',
];

/**
 * Names what stays possible instead of what is blocked, so an operation added to `FilmOperation`
 * is blocked by these states until it is listed as open. Of the 17 operations 3 are never blocked:
 * `allBut()` gives 14, `allBut('print')` 13, and `whileRefilling` with its 7 open ones gives 7.
 */
const allBut = (...open: FilmOperation[]) =>
  Object.values(FilmOperation).filter((name) => !neverBlocked.includes(name) && !open.includes(name));

/** The printer takes care of its water or ink. Everything else stays possible. */
const whileRefilling = allBut(
  'resetPrintHead',
  'cutting',
  'deviceSelfCheck',
  'standby',
  'movePrintHead',
  'heaterFilmControl',
  'heaterPowderControl',
);

/** What the printer can be busy with, by the names that it reports. */
const busyStates = {
  BUSY_PRINT: { text: 'processing', blocks: allBut('print') },
  BUSY_CALIBRATE: { text: 'test_image_printing', moves: true, blocks: allBut('heaterFilmControl') },
  BUSY_CLEAN: { text: 'cleaning_2', moves: true, blocks: allBut('heaterFilmControl', 'heaterPowderControl') },
  BUSY_UPGRADE: { text: 'firmware_upgrading', blocks: allBut() },
  BUSY_HEAD_GO_HOME: {
    text: 'printhead_resetting',
    moves: true,
    blocks: allBut('standby', 'heaterFilmControl', 'heaterPowderControl'),
  },
  BUSY_KNIFE_RESET: { text: 'cutting', moves: true, blocks: allBut('heaterPowderControl') },
  BUSY_INK_EXTRACTION: { text: 'ink_pumping', blocks: allBut('heaterFilmControl', 'heaterPowderControl') },
  BUSY_SELF_TEST: { text: 'selfchecking', moves: true, blocks: allBut() },
  BUSY_FEED_EJECT: { text: 'occupied', moves: true, blocks: allBut('film_control', 'heaterPowderControl') },
  BUSY_HEAD_SHIFT: {
    text: 'occupied',
    moves: true,
    blocks: allBut('standby', 'movePrintHead', 'heaterFilmControl', 'heaterPowderControl'),
  },
  BUSY_WHITE_INK_CYCLE: {
    text: 'occupied',
    blocks: allBut('deviceSelfCheck', 'standby', 'film_control', 'heaterFilmControl', 'heaterPowderControl'),
  },
  BUSY_WHITE_INK_STIRE: { text: 'occupied', blocks: ['upgrade'] },
  BUSY_ADD_WATER: { text: 'occupied', blocks: whileRefilling },
  BUSY_RECYCLE_INK: { text: 'occupied', blocks: whileRefilling },
  BUSY_ROASTER_FEED_EJECT: {
    text: 'occupied',
    moves: true,
    blocks: allBut(
      'clean',
      'resetPrintHead',
      'cutting',
      'inkExtraction',
      'movePrintHead',
      'heaterFilmControl',
    ),
  },
  BUSY_CLEAR_POWDER: {
    text: 'powder_cleaning',
    moves: true,
    blocks: allBut('resetPrintHead', 'cutting', 'inkExtraction', 'film_control', 'movePrintHead'),
  },
  BUSY_GAP_OPEN: {
    text: 'please_close_lid',
    blocks: allBut(
      'clean',
      'upgrade',
      'inkExtraction',
      'film_control',
      'movePrintHead',
      'heaterFilmControl',
      'heaterPowderControl',
    ),
  },
  BUSY_BAKING_FILM: {
    text: 'task_baking_please',
    moves: true,
    blocks: ['upgrade', 'deviceSelfCheck', 'standby', 'heaterFilmControl', 'heaterPowderControl'],
  },
  BUSY_WASTE_TANK_FULL: {
    text: 'SEWAGE_TANK_VALUE_HIGH.title',
    blocks: ['calibration', 'nozzleCompensate', 'clean', 'inkExtraction'],
    alert: 'wasteTankEventPost',
  },
  BUSY_WASTE_TANK_DETACH: {
    text: 'SEWAGE_TANK_ELEMENT_NOT_FOUND.title',
    blocks: ['calibration', 'nozzleCompensate', 'clean', 'inkExtraction'],
    alert: 'wasteTankEventPost',
  },
  BUSY_FILM_INSUFFICIENT: {
    text: 'FILM_VALUE_LOW.title',
    blocks: ['print', 'calibration', 'nozzleCompensate', 'deviceSelfCheck'],
    alert: 'filmInsufficientEventPost',
  },
  BUSY_FILM_COLLECT_ERROR: {
    text: 'HEATER_FILM_FULL.title',
    blocks: ['print'],
    alert: 'filmCollectEventPost',
  },
  BUSY_PRINT_HEAD_DETACH: {
    text: 'please_install_printhead',
    blocks: ['print', 'calibration', 'nozzleCompensate', 'clean', 'inkExtraction'],
  },
  BUSY_MOTION_ERROR: { text: 'detected_please_restart', blocks: allBut() },
  BUSY_ERROR_MODE: { text: 'detected_please_restart', blocks: allBut('clean', 'inkExtraction') },
  BUSY_ALIGN_CALIBRATION: {
    text: 'alignment_calibration_progress',
    moves: true,
    blocks: allBut('inkExtraction'),
  },
  BUSY_INK_STACK_CALIBRATION: {
    text: 'ink_stack_calibrating',
    moves: true,
    blocks: allBut('inkExtraction', 'film_control', 'heaterFilmControl'),
  },
} satisfies Record<string, BusyState>;
/**
 * Taken from the keys, which `satisfies` keeps as literal names; a `Record` annotation would widen
 * them to any string. That way `busyByAlarm` can't name a state that has no row.
 */
export type FilmBusyState = keyof typeof busyStates;

/**
 * `Object.entries` types its keys as plain strings, so the cast brings the state names back.
 * Reading the values as `BusyState` lets every row be asked for `moves` and `alert`, even where it
 * lacks them. The rows keep their written order, and so do the lists made from them.
 */
const states = Object.entries<BusyState>(busyStates) as [FilmBusyState, BusyState][];

/**
 * Full message keys: `BUSY_CLEAN` gives "device.pv210.cleaning_2". Several states share the key
 * that ends in "occupied", so a key doesn't lead back to one state.
 */
export const busyMessageKeys = Object.fromEntries(
  states.map(([name, { text }]) => [name, `device.pv210.${text}`]),
) as Readonly<Record<FilmBusyState, string>>;

/**
 * Typed as plain strings, so that `includes` accepts whatever name the printer reports.
 * `BUSY_KNIFE_RESET` is in it, `BUSY_ADD_WATER` is not.
 */
export const movingStates: readonly string[] = states.flatMap(([name, { moves }]) => (moves ? [name] : []));

/**
 * From a state to the field of `FilmInfo` that holds its switch. Both waste tank states share
 * `wasteTankEventPost`, so one switch covers the two. A state without an alert, or an unknown
 * name, gives undefined.
 */
export const busyEventPostFlags: Readonly<Partial<Record<string, keyof FilmInfo>>> = Object.fromEntries(
  states.flatMap(([name, { alert }]) => (alert ? [[name, alert]] : [])),
);

/** The busy state that goes with an alarm, for as long as its cause lasts. */
export const busyByAlarm: Readonly<Partial<Record<string, FilmBusyState>>> = {
  GAP_OPEN: 'BUSY_GAP_OPEN',
  SEWAGE_TANK_VALUE_HIGH: 'BUSY_WASTE_TANK_FULL',
  SEWAGE_TANK_ELEMENT_NOT_FOUND: 'BUSY_WASTE_TANK_DETACH',
  FILM_VALUE_LOW: 'BUSY_FILM_INSUFFICIENT',
  HEATER_FILM_FULL: 'BUSY_FILM_COLLECT_ERROR',
};

/** The states that keep the printer from each operation. */
export const busyBlockingTable = Object.fromEntries(
  Object.values(FilmOperation).map((operation) => [
    operation,
    states.filter(([, { blocks }]) => blocks.includes(operation)).map(([name]) => name),
  ]),
) as Record<FilmOperation, FilmBusyState[]>;

/**
 * Second names for the same objects, not copies.
 */
export {
  busyBlockingTable as filmBusyActionTable,
  busyEventPostFlags as filmBusyEventFlags,
  busyMessageKeys as filmBusyMessageKeys,
};
