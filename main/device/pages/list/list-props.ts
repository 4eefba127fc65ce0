import type { PropType } from 'vue';
import type { DeviceRow } from './device-row';

const text = (key: string) => ({ type: String, default: key });

/** What a host of the list decides; texts may be message keys. */
export const listProps = {
  /** At the end of every row. */
  showArrow: Boolean,
  showDivider: { type: Boolean, default: true },
  errorText: text('t7k_app.network_error_please'),
  retryText: text('t7k_app.retry'),
  emptyTitle: text('t7k_app.device_not_found'),
  /** In a popup only. */
  emptyDescription: text('t7k_app.no_devices_bound'),
  /** On a page only. */
  emptyActionText: text('t7k_app.bind_device'),
  isShowInPopUp: Boolean,
};

export const listViewProps = {
  ...listProps,
  deviceList: { type: Array as PropType<readonly DeviceRow[]>, default: () => [] },
  isNetworkError: Boolean,
  /** The row that is being connected. */
  loadingDeviceId: { type: String, default: '' },
  isLoading: { type: Boolean, default: true },
};
