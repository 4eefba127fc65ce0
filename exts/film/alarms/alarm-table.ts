import type { DeviceException } from '@/ext-framework/contract/device-exception';
import type { DeviceReport, ReportMap } from '@/ext-framework/core/reports/report-map';
import { printerHelp } from '../installation';
import { pv210DarkRes, pv210LightRes } from '../pictures/film-pictures';
import { busyByAlarm } from '../tables/busy-states';
import { type AlarmRow, alarmRows } from './alarm-rows';

export interface FilmAlarmRecord extends DeviceException {
  /** The key below which the title and the content of the alarm lie. */
  msg: string;
  faqLabelKey?: string;
}

function linkTo(path: string) {
  const isShop = path.startsWith('/mall/');
  return {
    faqUrl: printerHelp(path),
    faqLabelKey: `device.pv210.${isShop ? 'purchase' : 'help_documentation'}`,
  };
}

/**
 * The identity needs both the name and the details: boards, inks and lids share their numbers, so a number alone would also
 * silence other alarms.
 */
function toAlarm(
  { picture, isLightOnly, showsCode, help, endsPrint }: AlarmRow,
  report: DeviceReport,
): FilmAlarmRecord {
  const { module, type, info } = report;
  const name = `${module}_${type}`;
  const code = info ? JSON.stringify(info) : name;
  return {
    code,
    identity: `${name} ${code}`,
    msg: `device.pv210.${name}`,
    img: pv210LightRes[picture],
    ...(!isLightOnly && { darkImg: pv210DarkRes[picture] }),
    canBeIgnored: true,
    ...(endsPrint && { isNeverSilenced: true }),
    isEndUntold: !Object.hasOwn(busyByAlarm, name),
    isShowCode: showsCode ?? false,
    ...(help && linkTo(help)),
  };
}

const mapValues = <T, R>(record: Record<string, T>, map: (value: T) => R) =>
  Object.fromEntries(Object.entries(record).map(([name, value]) => [name, map(value)]));

/** The alarms of a PV230. */
export const filmExceptionTable: ReportMap<unknown> = mapValues(alarmRows, (modules) =>
  mapValues(modules, (types) => mapValues(types, (row) => (_: unknown, report) => toAlarm(row, report))),
);

/** A PV210 has no humidifier. */
const { HUMIDIFIER: _, ...warnings } = filmExceptionTable.warnning!;
export const pv210ExceptionTable: ReportMap<unknown> = { ...filmExceptionTable, warnning: warnings };
