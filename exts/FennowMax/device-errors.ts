/*
 * Turns a table of firmware faults into the entries from which the phone shows its error dialogs.
 * The module, type and info of a report are joined into one key, and the same joining must be used
 * to build the table and to look an error up. Both maps are built once at load from the same rows,
 * one from key to entry and one from row name to key. The dialog of an entry follows from its
 * extra fields, and a lookup falls back to another entry only for flames.
 */
import type { DeviceException } from '@/ext-framework/contract/device-exception';
import { boardIds } from './installation';
import { resolveSupportLink } from './support-links';

/** How the phone's dialog shows an error. */
interface ErrorDialog {
  /**
   * L1 is for fire, L2_specific for an error with a help link, and L2_generic for the rest.
   */
  troubleshootLevel: 'L1' | 'L2_specific' | 'L2_generic';
  primaryButton: 'resolved' | 'viewSolution';
  leftButton: 'none' | 'ignore';
  /**
   * False only for fire, whose dialog offers just the button that marks it as resolved.
   */
  closable: boolean;
  falseAlarmReport: false;
  /**
   * Set only together with L2_specific.
   */
  solutionUrl?: string;
}

/**
 * Makes the message and dialog required, so whoever finds an entry can show it without checking
 * for them.
 */
export type DeviceErrorEntry = DeviceException & { msg: string; dialogConfig: ErrorDialog };

/** The key by which the error of a report is found. Missing parts count as empty. */
export const reportKey = (module = '', type = '', info: unknown = '') => [module, type, info].join('.');

/**
 * Shared by both L2 dialogs. Without the const assertion the button names would widen to string
 * and no longer fit ErrorDialog.
 */
const solution = { primaryButton: 'viewSolution', leftButton: 'ignore', closable: true } as const;

/**
 * Returns a copy and leaves the given error alone. The generic type keeps further fields such as
 * msg, which DeviceErrorEntry needs. The type read here is that of the entry, set by a row's extra
 * fields, and not the type in the report.
 */
export function buildDialogConfig<E extends DeviceException>(error: E): E & { dialogConfig: ErrorDialog } {
  const { type, faqUrl: solutionUrl } = error;
  const config = (): ErrorDialog => {
    // Must come before the test for a link: fire rows carry one too, and would otherwise get a
    // dialog that can be closed and ignored.
    if (type === 'fire') {
      return {
        troubleshootLevel: 'L1',
        primaryButton: 'resolved',
        leftButton: 'none',
        closable: false,
        falseAlarmReport: false,
      };
    }
    // Qx14_4 has no help link and ends here, while Qx14_7 brings one and goes on to L2_specific.
    if (!solutionUrl) return { troubleshootLevel: 'L2_generic', ...solution, falseAlarmReport: false };
    return { troubleshootLevel: 'L2_specific', ...solution, falseAlarmReport: false, solutionUrl };
  };
  return { ...error, dialogConfig: config() };
}

/**
 * The order matters, as rows are taken apart by position. The first three make up the key and must
 * match the report's text exactly, including odd spellings. An empty info stands for a report
 * without one.
 */
type Row = [module: string, type: string, info: string, msg: string, more?: Partial<DeviceException>];

/**
 * Adds the prefix of the message key: 'qx14_9' becomes 'device.fennowmini.error.qx14_9'. Rows that
 * don't use it pass their message key as it is.
 */
const own = (name: string) => `device.fennowmini.error.${name}`;
const help = (path: string) => ({ faqUrl: resolveSupportLink(path) });
/**
 * The type selects the fire dialog in buildDialogConfig. Used directly, it leaves the level at 0.
 */
const fire = { ...help('doc/fire-flasealarm-troubleshooting'), type: 'fire', fireLevel: 0 };
/**
 * The level comes after the spread, so it replaces the 0: flame(2) yields fireLevel 2. These
 * entries are also marked as important and for the message center, which plain fire is not.
 */
const flame = (fireLevel: number) => ({ ...fire, toMessageCenter: true, important: true, fireLevel });

/**
 * As constant pairs these can be spread into a row and still fit its fixed positions; a plain
 * string array would not.
 */
const LIMIT_FAILED = ['MOTOR_LIMIT', 'OPERATION_FAILED'] as const;
const DRIVER = ['MOTOR_DRIVER', 'ELEMENT_ABNORMAL'] as const;
const NO_HEAD = ['LASER_HEAD', 'VALUE_WARNNING'] as const;

/** What the firmware reports as a fault. */
const rows: Record<string, Row> = {
  Qx30_0: ['FIRMWARE', 'NOT_MATCHED', '', 'qx30_0'],
  Qx30_1_1: ['BOARDS', 'ELEMENT_NOT_FOUND', boardIds.motion, 'qx30_1_1'],
  Qx30_1_3: ['BOARDS', 'ELEMENT_NOT_FOUND', boardIds.second, 'qx30_1_3'],
  Qx30_1_4: ['BOARDS', 'EEPROM_ABNORMAL', 'ZCT', own('qx30_1_4')],
  Qx16: ['CONTROLLER', 'TMP_HIGH', 'MASTER', 'qx16'],
  Qx14_4: [...DRIVER, 'M23 S135', 'qx14_4'],
  Qx14_5: [...DRIVER, 'M23 S136', 'qx14_5'],
  Qx14_155: [...DRIVER, 'M23 S155', own('qx14_155')],
  Qx14_137: [...DRIVER, 'M23 S137', own('qx14_137')],
  Qx14_7: [...DRIVER, 'M23 S138', 'qx14_7', help('community/FennowM/U-axis-error')],
  Qx14_9: [...DRIVER, 'M23 S139', own('qx14_9')],
  Qx14: ['MOTOR_LIMIT', 'ELEMENT_NOT_FOUND', '', 'qx14'],
  Qx14_1: [...LIMIT_FAILED, 'M23 S140', own('qx14_1')],
  Qx14_2: [...LIMIT_FAILED, 'M23 S141', own('qx14_2')],
  Qx14_3: [...LIMIT_FAILED, 'M23 S142', own('qx14_3'), help('community/FennowM/Z-axis-error-basic')],
  Qx14_33: [...LIMIT_FAILED, 'M23 S156', own('qx14_33'), help('community/FennowM/Z-axis-error-hoider')],
  Qx14_8: [...LIMIT_FAILED, 'M23 S143', own('qx14_8')],
  Qx14_10: [...LIMIT_FAILED, 'M23 S144', own('qx14_10'), help('community/FennowM/W-axis-error')],
  Qx30_5: [...LIMIT_FAILED, 'M23 S148', 'qx30_5'],
  Qx30_6: [...LIMIT_FAILED, 'M23 S149', 'qx30_6'],
  Qx30_7_1: [...LIMIT_FAILED, 'M23 S153', own('qx30_7_1')],
  Qx30_7_2: [...LIMIT_FAILED, 'M23 S154', own('qx30_7_2')],
  Qx30_8: [...LIMIT_FAILED, 'M23 S151', 'qx30_8'],
  Qx30_9: [...LIMIT_FAILED, 'M23 S152', own('qx30_9')],
  Qx31_2: ['AIRPUMP', 'CUR_ABNORMAL', '', 'qx31_2'],
  Qx_incline: ['GYRO_SENSOR', 'MACHINE_TILTED', '', own('err_incline')],
  Qx_move: ['GYRO_SENSOR', 'MACHINE_MOVING', '', own('err_device_moving')],
  Qx_flame1: ['FIRE_RECOGNITION', 'FIND_EXCEPTION', '1', own('err_flame_check_error'), flame(1)],
  Qx_flame2: ['FIRE_RECOGNITION', 'FIND_EXCEPTION', '2', own('err_flame_check_fatal'), flame(2)],
  Qx_laser_head: ['LASER_HEAD', 'FIND_EXCEPTION', '', own('err_laser_head')],
  Qx_gyro: ['GYRO_SENSOR', 'ELEMENT_ABNORMAL', '', own('err_gyro')],
  Qx_heighten_disconnect: ['US_HEIGHT', 'DISCONNECT', 'not work', own('err_heighten')],
  Qx_drawer_open: ['DRAWER', 'OPEN', 'not work', own('err_drawer')],
  Qx_heighten_open: ['US_HEIGHT', 'OPEN', 'not work', own('err_heighten_open')],
  Qx_smoking_fan: ['SMOKING_FAN', 'DISCONNECT', 'not work', own('err_smoking_fan')],
  Qx_blTouch_e1: ['BLTOUCH', 'FIND_EXCEPTION', 'M310 E1', own('err_ink_bltouch')],
  Qx_blTouch_e2: ['BLTOUCH', 'FIND_EXCEPTION', 'M310 E2', own('err_ink_bltouch')],
  Qx_blTouch_e3: ['BLTOUCH', 'FIND_EXCEPTION', 'M310 E3', own('err_ink_bltouch')],
  Qx_blTouch_e5: ['BLTOUCH', 'FIND_EXCEPTION', 'M310 E5', own('err_ink_bltouch')],
  Qx_blTouch: ['BLTOUCH', 'FIND_EXCEPTION', '', own('err_laser_bltouch')],
  Qx_laser_eeppom: [
    'LASER_HEAD',
    'EEPROM_ABNORMAL',
    '',
    own('err_laser_eeppom'),
    help('doc/fennowm/laser-error'),
  ],
  Qx_knife_eeppom: ['DRIVING_KNIFE', 'EEPROM_ABNORMAL', '', own('err_knife_eeppom')],
  Qx_ink_eeppom: [
    'INKJETPRINTER',
    'EEPROM_ABNORMAL',
    '',
    own('err_ink_eeppom'),
    help('community/FennowM/ink-error'),
  ],
  Qx_error_flame: ['FIRE_RECOGNITION', 'VALUE_WARNNING', '', own('error_flame'), fire],
  Qx_error_ink_dis: ['INKJETPRINTER', 'FIND_EXCEPTION', '', own('err_ink_dis')],
  Qx_error_mat_dis: ['ADSORPTION_MAT', 'VALUE_WARNNING', '', own('ele_border_error')],

  // The machine misses the head that a job needs.
  Qx_header_error_LASER: [...NO_HEAD, 'NO LASER', own('err_header_no')],
  Qx_header_error_KNIFE_DRIVED: [...NO_HEAD, 'NO KNIFE_DRIVED', own('err_header_no')],
  Qx_header_error_KNIFE_DRIVING: [...NO_HEAD, 'NO KNIFE_DRIVING', own('err_header_no')],
  Qx_header_error_PRINTER: [...NO_HEAD, 'NO PRINTER', own('err_header_no')],
  Qx_header_error_BRUSH: [...NO_HEAD, 'NO BRUSH', own('err_header_no')],
  Qx_header_error_BRUSH_CUSTOM: [...NO_HEAD, 'NO BRUSH_CUSTOM', own('err_header_no')],
  Qx_header_error_BRUSH_CUSTOM_KNIFE_DRIVING: [
    ...NO_HEAD,
    'BRUSH_CUSTOM && KNIFE_DRIVING',
    own('err_header_no'),
  ],
  Qx_header_error_COMBINE_TOOL_ERROR: [...NO_HEAD, 'COMBINE TOOL ERROR', own('err_header_no')],
};

/** The keys by the names under which support knows the errors. */
export const deviceErrorKeys = Object.fromEntries(
  Object.entries(rows).map(([name, [module, type, info]]) => [name, reportKey(module, type, info)]),
);

/** The machine reports when these states are over. */
const REPORTED_ENDS = ['OPEN', 'DISCONNECT'];

/**
 * Two rows with the same module, type and info would share a key, and the later one would silently
 * replace the earlier. Row names play no part here.
 */
export const deviceExceptions: Readonly<Record<string, DeviceErrorEntry>> = Object.fromEntries(
  Object.values(rows).map(([module, type, info, msg, more]) => {
    const code = reportKey(module, type, info);
    // True for Qx16, whose type is TMP_HIGH, and false for Qx_drawer_open, whose type is OPEN.
    const isEndUntold = !REPORTED_ENDS.includes(type);
    // The extra fields are merged before the dialog is built, as it depends on their type and
    // link. Being last, they can also override the defaults before them.
    return [code, buildDialogConfig({ code, msg, isEndUntold, ...more })];
  }),
);

/**
 * With the info left out, the key ends in a dot. So a level can be appended directly, and a longer
 * type name with the same beginning doesn't match.
 */
const FLAME = reportKey('FIRE_RECOGNITION', 'FIND_EXCEPTION');

/** A flame with a missing or unknown level counts as the gravest one. */
export function findDeviceError(key: string): DeviceErrorEntry | undefined {
  // The exact key goes first, so level 1 keeps its own entry, while a report with level 3 gets
  // that of level 2. The prefix covers only FIND_EXCEPTION; other unknown keys give undefined.
  return deviceExceptions[key] ?? (key.startsWith(FLAME) ? deviceExceptions[`${FLAME}2`] : undefined);
}
