import type { PropType } from 'vue';
import type { DeviceRow } from './device-row';

const text = (key: string) => ({ type: String, default: key });

/** The options of the list. Texts may be message keys. */
export const listProps = {
  /** Whether every row has an arrow at its end. */
  showArrow: Boolean,
  showDivider: { type: Boolean, default: true },
  errorText: text('t7k_app.network_error_please'),
  retryText: text('t7k_app.retry'),
  emptyTitle: text('t7k_app.device_not_found'),
  /** Shown in a popup only. */
  emptyDescription: text('t7k_app.no_devices_bound'),
  /** Shown on a page only. */
  emptyActionText: text('t7k_app.bind_device'),
  isShowInPopUp: Boolean,
};

export const listViewProps = {
  ...listProps,
  deviceList: { type: Array as PropType<readonly DeviceRow[]>, default: () => [] },
  isNetworkError: Boolean,
  /** The id of the machine that is being connected. */
  loadingDeviceId: { type: String, default: '' },
  isLoading: { type: Boolean, default: true },
};
