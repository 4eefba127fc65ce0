/*
 * Describes the status part of the settings page as widget records, from what ext.deviceInfo holds
 * at the moment of the call. Nothing here watches the printer, so the rows have to be built again
 * after a change. The refresh icons ask the printer for new values, and the radio group hands the
 * chosen unit to the caller.
 */
import { ownEntry } from '@/common/records';
import { WidgetBuilder } from '@/ext-framework/widgets/form/widget-builder';
import type { LabelIcon, WidgetRecord } from '@/ext-framework/widgets/form/widget-props';
import type { UvPrinterExt } from '../device/uv-printer-ext';
import { uvStateKeys } from '../model/device-states';
import { formatTemp, printHeadRows, type TempUnit } from './head-texts';
import { filterKey, inkRoadText, moisturizerText, UNKNOWN, wasteKey } from './supply-texts';

/**
 * The unit in use and the way to change it, both owned by the caller, as the rows keep no state.
 */
export interface TempUnitChoice {
  unit: TempUnit;
  choose(unit: TempUnit): unknown;
}

/** What the printer is doing, and what supplies it has left. For a disconnected printer nothing is known. */
export function statusRows(ext: UvPrinterExt, { unit, choose }: TempUnitChoice): WidgetRecord[] {
  const { t } = ext.appContext;
  const isLost = ext.isDeviceDisconnected();
  const info = ext.deviceInfo;
  const { sku, moisturizing } = info;

  // Values of a lost printer are replaced here, so a row built this way can't show old ones. The
  // device status and the choice of unit go without it, because they have something to show
  // offline too.
  const row = (id: string, title: string, value: string, refresh?: () => Promise<unknown>) =>
    WidgetBuilder.Label({
      id,
      title,
      value: isLost ? t(UNKNOWN) : value,
      ...(refresh && { icon: refreshIcon(id, refresh) }),
    });
  const readHeads = () => ext.initUVDeviceInfo();
  const readSupplies = () => ext.updateWorkingInfo();
  // The heads are asked only once the supplies have been answered, so a failure of the first
  // request ends the refresh.
  async function readAll() {
    await readSupplies();
    await readHeads();
  }

  // The status steps in when there is no mode, and becomes text because the table is searched by
  // string. A mode that the table lacks shows as mode_unknown.
  const mode = info.currentDeviceMode || String(info.status ?? '');
  const stateKey = isLost
    ? 'device.status.not_connected'
    : (ownEntry(uvStateKeys, mode) ?? 'device.pv220.mode_unknown');
  // row() replaces only values, but a head's title carries its temperature. The empty list takes
  // that reading away as well.
  const heads = printHeadRows(isLost ? [] : info.printerHeadParam, sku, unit, t);
  return [
    WidgetBuilder.Label({ id: 'deviceStatus', title: 'device.pv220.device_status', value: t(stateKey) }),
    WidgetBuilder.Group(
      {
        id: 'printHeadGroup',
        labelProps: { title: 'device.pv220.printhead_status' },
        spaceProps: { direction: 'vertical' },
        showDivider: true,
        isChildrenFill: true,
      },
      heads.map(({ title, value }, at) =>
        row(`printHead${at + 1}`, title, value, at ? undefined : readHeads),
      ),
    ),
    row('temp', 'device.pv210.temperature_2', formatTemp(info.temp ?? 0, unit), readAll),
    row('humidity', 'device.pv210.humidity', String(info.humity ?? '--'), readAll),
    WidgetBuilder.RadioGroup({
      id: 'tempUnitRadio',
      labelProps: { title: 'device.pv210.temperature_unit' },
      direction: 'horizontal',
      options: [
        { name: '°C', value: 'C' },
        { name: '°F', value: 'F' },
      ],
      value: unit,
      // The cast holds because the options above offer just 'C' and 'F'.
      change: (chosen) => choose(chosen as TempUnit),
    }),
    row('inkRoad1', 'device.pv220.ink_road_1', inkRoadText(t, 1, info), readSupplies),
    row('inkRoad2', 'device.pv220.ink_road_2', inkRoadText(t, 2, info), readSupplies),
    row('moist1', 'device.pv220.moisturizing_head_1', moisturizerText(0, moisturizing, sku, t)),
    row('moist2', 'device.pv220.moisturizing_head_2', moisturizerText(1, moisturizing, sku, t)),
    row('wasteTank', 'device.pv220.waste_tank', t(wasteKey(info.waste))),
    row(
      'filterLife',
      'device.pv220.purifier_filter',
      t(filterKey(info.peripheralFilter ?? info.filter)),
      readSupplies,
    ),
  ];
}

/**
 * The row's id ends up in the testid, so the icon of inkRoad1 is found as
 * setting-refresh-inkRoad1.
 */
const refreshIcon = (id: string, click: () => unknown): LabelIcon => ({
  name: 'scissor-to-selection',
  position: 'right',
  testid: `setting-refresh-${id}`,
  click,
});
