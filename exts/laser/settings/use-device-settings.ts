/*
 * Builds the lists of rows for a laser's settings page from the present state of the device. One
 * writer is made per call: the device rows get it through their context, and its check for an idle
 * machine is handed back to the page. The list is a computed value, so it is built anew when
 * reactive state that it has read changes.
 */
import { computed, inject } from 'vue';
import { useAccessoryRows } from '@/ext-framework/accessories/settings/use-accessory-rows';
import { card } from '@/ext-framework/widgets/settings-page/card';
import { LEAVE_PAGE } from '@/ext-framework/widgets/settings-page/leave-page';
import type {
  DeviceSettingProps,
  SettingList,
} from '@/ext-framework/widgets/settings-page/setting-page-props';
import { calibrationRows } from '../calibration/calibration-rows';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { connectionRows, identityRows } from './base-rows';
import {
  comfortDeviceRows,
  deviceRowsContext,
  safetyRows,
  workLogRow,
  zResetRow,
  zStopRow,
} from './device-rows';
import { createSettingWriter } from './setting-writer';

const SHOW_LOG_KEY = 'show_export_log';

/** The rows of a laser's settings page. They always show the machine's state, and store nothing themselves. */
export function useDeviceSettings(props: DeviceSettingProps<SabloMaxDevice>) {
  const { ext } = props;
  const writer = createSettingWriter(ext);
  const context = deviceRowsContext(ext, writer);
  const accessoryRows = useAccessoryRows(ext);
  // inject hands out a default function as it is, without calling it. So if no parent provides a
  // way to leave, this one goes back in the router.
  const leavePage = inject(LEAVE_PAGE, () => ext.appContext.router.back());
  // Read once per setup: localStorage is not reactive, so a flag changed later has no effect on an
  // open page.
  const hasLog = localStorage.getItem(SHOW_LOG_KEY) === 'true';

  // The row that stops the Z reset is there only while zResetLoading is set, and comes before the
  // reset row.
  const listData = computed(
    (): SettingList => ({
      base: [card(identityRows(props)), card(connectionRows(props, leavePage))],
      deviceSetting: [
        card(safetyRows(context)),
        card(comfortDeviceRows(context)),
        card([
          ...(ext.deviceInfo.zResetLoading ? [zStopRow(context)] : []),
          zResetRow(context),
          ...(hasLog ? [workLogRow(context)] : []),
        ]),
      ],
      partInfo: accessoryRows.value,
      calibration: calibrationRows(ext).map((row) => card([row])),
    }),
  );
  return { listData, updateByStatus: writer.updateByStatus };
}
