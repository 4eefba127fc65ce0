/*
 * Ties one list on screen to a view model of its own: events go out to scan and to connect, and
 * what comes back in uiState and uiEffect becomes refs for the component and toasts or dialogs for
 * the user. A load scans first and asks the cloud for the account's machines only if no row was
 * found. A tap goes through selectDevice, and connectSuccess then hands the tapped row to the
 * caller. endConnect clears the loading toast and the selected id, and may run more than once for
 * one connect.
 */
import { showDialog, showToast } from '@ovd/ui';
import { computed, onMounted, onUnmounted, ref } from 'vue';
import { QoApi } from '@/main/services/facade';
import { LifecycleListeners } from '@/main/shell/app/lifecycle-listeners';
import { localization } from '@/main/shell/localization/localization';
import { observeEffect, useViewModel } from '@/main/shell/pages/view-model';
import { userManager } from '@/main/shell/session/user-manager';
import { deviceManager, onlineDeviceManager } from '../../app';
import { machineModels } from '../../models';
import { showConnectionTroubleshooting } from '../help/help-popups';
import { type DeviceRow, toDeviceRow } from './device-row';
import {
  ConnectOnlineDeviceEvent,
  DeviceScanViewModel,
  ResetConnectFailCountEvent,
  ScanOnlineDevicesEvent,
} from './device-scan-view-model';

/** The models whose machines are managed in this app. */
const LISTED_MODELS = machineModels.filter(({ isManaged }) => isManaged).map(({ extId }) => extId);

const RETURN_FROM_SETTINGS = 'device-list-permission';

export interface DeviceListControllerOptions {
  autoLoad?: boolean;
  deviceCodes?: readonly string[];
  onConnectSuccess?: (device: DeviceRow) => unknown;
}

/** The logic of one device list: its scan, and the connect that a tap on a row begins. */
export function useDeviceListController({
  autoLoad = true,
  deviceCodes = LISTED_MODELS,
  onConnectSuccess,
}: DeviceListControllerOptions = {}) {
  // Not shared (`false`), as every list counts its own failures.
  const viewModel = useViewModel(DeviceScanViewModel, false);
  const { uiState, uiEffect } = viewModel;
  const t = (key: string) => localization.text(key);

  const isLoading = ref(false);
  /** The cloud has not answered, so the account may have machines that are not listed. */
  const isAccountUnknown = ref(false);
  // A failed scan counts even if rows are listed, an unknown account only if there are none. Both
  // stay hidden while a load is running.
  const isNetworkError = computed(() => {
    const hasFailed = uiState.deviceLoadError || (isAccountUnknown.value && !deviceList.value.length);
    return hasFailed && !isLoading.value;
  });
  const currentSelectId = ref('');
  const deviceList = computed(() =>
    uiState.onlineDeviceList.map((device) => toDeviceRow(device, deviceManager.ext.value)),
  );
  let loads = 0;
  // Kept from the tap until connectSuccess, as that effect isn't used to tell which machine was
  // connected.
  let selected: DeviceRow | undefined;
  let loadingToast: ReturnType<typeof showToast> | undefined;

  function endConnect(): void {
    loadingToast?.close();
    loadingToast = undefined;
    currentSelectId.value = '';
  }

  // Loads may overlap, and only the latest one may write its result. If a second begins while the
  // first waits, `loads` is 2 and the first still holds 1, so it returns early and leaves
  // isLoading to the second.
  async function loadDevices(): Promise<void> {
    const load = ++loads;
    isLoading.value = true;
    // Has to be awaited first, as the check below reads the rows that the scan has put into
    // uiState. Without a token an empty answer from the cloud is no error.
    await viewModel.sendEvent(new ScanOnlineDevicesEvent(deviceCodes));
    const isUnknown =
      !deviceList.value.length &&
      !(await onlineDeviceManager.getUserBindDevices()) &&
      userManager.token !== '';
    if (load !== loads) return;
    isAccountUnknown.value = isUnknown;
    isLoading.value = false;
  }

  /** The phone doesn't report when the user has changed the permission, so the list is loaded again when he comes back. */
  function openPermissionPage(): void {
    // Added before the page opens, so that the return can't be missed. It removes itself, so one
    // visit to the settings causes one load.
    LifecycleListeners.add(RETURN_FROM_SETTINGS, () => {
      LifecycleListeners.remove(RETURN_FROM_SETTINGS);
      void loadDevices();
    });
    QoApi.permission.openAppPermissionPage().catch(() => undefined);
  }

  async function selectDevice(device: DeviceRow, isSelectDevice = false): Promise<void> {
    // A second tap during a connect is ignored, or it would replace the row that connectSuccess
    // reports.
    if (uiState.connectLoadingVisible) return;
    selected = device;
    currentSelectId.value = device.id;
    await viewModel.sendEvent(new ConnectOnlineDeviceEvent(device.id, isSelectDevice));
  }

  observeEffect(
    () => uiState.connectLoadingVisible,
    (isConnecting) => {
      if (!isConnecting) return endConnect();
      const message = t('t7k_app.loading');
      loadingToast = showToast({ icon: 'loading', message, forbidClick: true, duration: 0 });
    },
  );
  observeEffect(
    () => uiEffect.connectSuccess,
    async () => {
      // Taken and cleared before the wait, so that another success without a new tap doesn't call
      // the caller again.
      const device = selected;
      selected = undefined;
      if (device) await onConnectSuccess?.(device);
      endConnect();
    },
  );
  observeEffect(() => uiEffect.connectFail, endConnect);
  observeEffect(
    () => uiEffect.showToast,
    (toast) => {
      const { icon, msgKey, uniqueId } = toast!;
      endConnect();
      showToast({ size: 'large', icon, message: t(msgKey), uniqueId });
    },
  );
  observeEffect(
    () => uiEffect.showDetectionDialog,
    (failure) => {
      // Confirming opens the help. Cancelling rejects the promise, and only then is the fail count
      // reset, for the machine that failed.
      showDialog({
        title: t('t7k_app.connection_failed'),
        message: t('t7k_app.times_ensure_proper'),
        messageAlign: 'center',
        showCancelButton: true,
        cancelButtonText: t('t7k_app.cancel'),
        confirmButtonText: t('t7k_app.diagnose_now'),
        buttonTheme: 'round-button',
        buttonDirection: 'vertical',
        icon: 'msg-warning',
        iconColor: '#FF7C23',
        gauss: true,
      }).then(
        () => showConnectionTroubleshooting(),
        () => viewModel.sendEvent(new ResetConnectFailCountEvent(failure!.id)),
      );
    },
  );
  observeEffect(
    () => uiEffect.showDetectionPage,
    () => showConnectionTroubleshooting(),
  );
  observeEffect(
    () => uiEffect.showGrantNetPermissionDialog,
    () => {
      showDialog({
        title: t('mobile.common.local_network_title'),
        message: t('mobile.common.local_network_tip'),
        showCancelButton: true,
        buttonDirection: 'horizontal',
        confirmButtonText: t('mobile.common.go_to_setting'),
        cancelButtonText: t('mobile.common.cancel'),
      }).then(openPermissionPage, () => undefined);
    },
  );

  onMounted(() => autoLoad && loadDevices());
  // The user may leave the list while the settings are open, so the listener has to go too, or it
  // would load for a list that is gone.
  onUnmounted(() => {
    LifecycleListeners.remove(RETURN_FROM_SETTINGS);
    viewModel.onDestroy();
    loadingToast?.close();
  });

  return { deviceList, isLoading, isNetworkError, currentSelectId, loadDevices, selectDevice };
}
