import type { FilmPictures } from '../pictures/film-pictures';
import type { FilmAlarmLevel } from './report-names';

export interface AlarmRow {
  picture: keyof FilmPictures;
  /** Looks the same in both themes. */
  isLightOnly?: boolean;
  /** Shows the error code, which the after-sales service asks for. */
  showsCode?: boolean;
  /** A page of the documentation or of the shop. */
  help?: string;
  /** The printer has given up its print. If the next one fails as well, the user has to hear that, too. */
  endsPrint?: boolean;
}

/** By level, module and type, in the printers' own words. */
export const alarmRows: Record<string, Record<string, Record<string, AlarmRow>>> = {
  fatal: {
    BOARDS: { ELEMENT_NOT_FOUND: { picture: 'boardsErrorImg', showsCode: true } },
    HEATER: { HEATING_ABNORMAL: { picture: 'heaterAbnormalImg' } },
    WORK_HEAD: { HOME_EXCEPTION: { picture: 'workHeadHomeExceptionImg' } },
    INK_STACK: { OPEN: { picture: 'inkStackOpenImg' } },
    CAR_POWER: { FIND_EXCEPTION: { picture: 'carPowerFindExceptionImg' } },
    CONTROLLER: { TMP_HIGH: { picture: 'controllerTemHighImg' } },
  },
  error: {
    RIP: { PROCESS_FILE: { picture: 'boardsErrorImg', endsPrint: true } },
    WORK_HEAD: {
      MOVE_EXCEPTION: { picture: 'workHeadMoveExceptionImg', help: '/doc/Velmora/Raster-exceptions' },
      ELEMENT_NOT_FOUND: { picture: 'workHeadNotFoundImg', showsCode: true },
    },
    HEATER: {
      INVALID_CONNECTION: { picture: 'filmJamErrorImg', endsPrint: true },
      FILM_JAMMED: { picture: 'filmJamErrorImg', help: '/doc/Velmora/Misalignment' },
      CONVERGE_FAILED: {
        picture: 'heaterConvergeFailedImg',
        showsCode: true,
        help: '/doc/Velmora/Misalignment',
      },
      FILM_FULL: { picture: 'heaterFilmFullImg' },
    },
    KNIFE_COMPENSATE: {
      FIND_EXCEPTION: { picture: 'knifeCompensateErrorImg', help: '/doc/Velmora/Film-hole-detection' },
    },
    FILM_KNIFE: {
      FIND_EXCEPTION: {
        picture: 'filmKnifeExceptionImg',
        help: '/doc/Velmora/Cutting-exceptions',
        isLightOnly: true,
      },
    },
    MASTER_TEMP: { VALUE_TOO_HIGH: { picture: 'tmpHighImg' }, VALUE_TOO_LOW: { picture: 'tmpLowImg' } },
    HEAD_COLLISION: { CLOSE: { picture: 'headCollisionCloseImg', help: '/doc/Velmora/Bump-exceptions' } },
    FILM: { VALUE_LOW: { picture: 'filmLowImg', help: '/mall/Film' } },
    GAP: { OPEN: { picture: 'lidOpenImg', showsCode: true } },
  },
  warnning: {
    CAR_POWER: { VALUE_LOW: { picture: 'carPowerFindExceptionImg' } },
    HUMIDIFIER: { VALUE_LOW: { picture: 'cleanTankLowImg' } },
    INK_BOTTLE: { VALUE_LOW: { picture: 'inkBottleLowImg', showsCode: true, help: '/mall/Ink' } },
    POWDER: { VALUE_LOW: { picture: 'powderLowImg', help: '/mall/Hot-melt-powder' } },
    SMOKE_FAN: { FIND_EXCEPTION: { picture: 'smokeFanErrorImg' } },
    SEWAGE_TANK: {
      ELEMENT_NOT_FOUND: { picture: 'sewageTankHighImg' },
      VALUE_HIGH: { picture: 'sewageTankHighImg' },
    },
    CAMERA: { ELEMENT_NOT_FOUND: { picture: 'cameraNotFoundImg' } },
    CLEAN_TANK: { VALUE_LOW: { picture: 'cleanTankLowImg', help: '/mall/Moisturizing-liquid ' } },
    MASTER_TEMP: { VALUE_HIGH: { picture: 'envTmpHighImg' }, VALUE_LOW: { picture: 'envTmpLowImg' } },
    MASTER_HUMITY: { VALUE_HIGH: { picture: 'humityHighImg' }, VALUE_LOW: { picture: 'humityLowImg' } },
  },
};

interface AlarmReport {
  level: FilmAlarmLevel;
  module: string;
  type: string;
}

/** The alarms by the names under which printers report them. */
export const alarmReports: Readonly<Record<string, AlarmReport>> = Object.fromEntries(
  Object.entries(alarmRows).flatMap(([level, modules]) =>
    Object.entries(modules).flatMap(([module, types]) =>
      Object.keys(types).map((type) => [`${module}_${type}`, { level, module, type } as AlarmReport]),
    ),
  ),
);
