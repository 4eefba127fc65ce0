import { computed, onScopeDispose, reactive } from 'vue';
import { sleep } from '@/common/timing';
import { observeEffect, observeState } from '@/main/shell/pages/view-model';
import type { BleConfigWifiViewModel } from '../../provisioning/ble-config-wifi-view-model';
import { Deadline } from '../../provisioning/run/deadline';
import { WifiErrorCode } from '../../provisioning/run/error-messages';
import * as events from '../../provisioning/run/events';
import {
  BleConnectStatus,
  type ProvisioningEffects,
  type ProvisioningError,
  SetWifiStep,
  type WifiNetwork,
} from '../../provisioning/run/run-state';
import { ConfigWifiPopupStep as Step } from './popup-step';

const PERMISSION_POLL = 6000;
const ADVANCE_DELAY = 1000;
const RESET_DELAY = 500;

/** In the order in which the user is asked for them. */
const REQUIREMENTS = [
  ['isGpsOn', Step.NOT_OPEN_GPS_STEP],
  ['isBluetoothOpen', Step.NOT_OPEN_BLUETOOTH_STEP],
  ['hasLocationPermission', Step.NOT_LOCATION_PERMISSION_STEP],
  ['hasBluetoothPermission', Step.NOT_BLUETOOTH_PERMISSION_STEP],
] as const;

export interface SetUpFlowOptions {
  viewModel: Pick<BleConfigWifiViewModel, 'uiState' | 'uiEffect' | 'sendEvent'>;
  isShown(): boolean;
  showToast(toast: { icon: string; message: string }): void;
  onLeave(isDone: boolean): void;
}

const atStart = () => ({
  step: Step.SELECT_DEVICE_STEP as Step,
  model: undefined as string | undefined,
  wifi: undefined as WifiNetwork | undefined,
  lastError: undefined as ProvisioningError | undefined,
  passwordError: '',
});

/**
 * Resets the view model shortly after a popup was closed. The next popup shares the view model, so it has to do this first
 * if it opens sooner.
 */
let pendingReset: (() => void) | undefined;

/** The user's way through the popup: the order of the screens, and what each of them asks of the view model. */
export function useSetUpFlow({ viewModel, isShown, showToast, onLeave }: SetUpFlowOptions) {
  const { uiState, uiEffect } = viewModel;
  const send = (event: object) => viewModel.sendEvent(event) as Promise<void>;

  const flow = reactive(atStart());
  let password = '';
  let popup: 'closed' | 'open' | 'done' = 'closed';
  let isFound = false;
  /** The phone lacks a permission or setting that the set-up needs. */
  let isLacking = false;
  let linkStatus: BleConnectStatus | undefined;
  /** The result of the last check, to notice changes. */
  let readiness = '';
  let polls = 0;
  const advance = new Deadline();

  const isLinked = () => isFound && linkStatus === BleConnectStatus.CONNECTED;
  const goOnTo = (step: Step) => advance.start(ADVANCE_DELAY, () => goTo(step));

  const entries: Partial<Record<Step, () => void>> = {
    [Step.START_BLUETOOTH_CONNECT_STEP]: () => {
      if (isLinked()) goOnTo(Step.DEVICE_PAIRING_STEP);
      else void send(new events.ScanAndConnectDeviceEvent(flow.model!));
    },
    [Step.DEVICE_PAIRING_STEP]: () => {
      if (isLinked()) goOnTo(Step.START_BLE_CONFIG_REQUEST_STEP);
    },
    [Step.START_BLE_CONFIG_REQUEST_STEP]: () => void send(new events.StartBleConfigWifiEvent()),
    [Step.BIND_WIFI_STEP]: () => void send(new events.SetWifiEvent(flow.wifi?.name ?? '', password)),
    [Step.BIND_ACCOUNT_STEP]: () => void send(new events.BindDeviceEvent()),
    [Step.DONE_STEP]: () => {
      popup = 'done';
    },
  };

  /** Late events must not change the screen of a popup that is done or closed. */
  function goTo(step: Step): void {
    if (!isShown() || popup !== 'open') return;
    advance.stop();
    flow.step = step;
    entries[step]?.();
  }

  function open(): void {
    pendingReset?.();
    popup = 'open';
    isFound = isLacking = false;
    linkStatus = undefined;
    password = readiness = '';
    Object.assign(flow, atStart());
  }

  function chooseModel(model: string): void {
    if (flow.model) return;
    flow.model = model;
    void pollPermissions();
  }

  async function pollPermissions(): Promise<void> {
    const poll = ++polls;
    while (poll === polls) {
      await send(new events.CheckPermissionEvent());
      if (poll === polls) followReadiness();
      await sleep(PERMISSION_POLL);
    }
  }

  /** The first check always leads on from the choice of the model. Later ones only matter when something has changed. */
  function followReadiness(): void {
    const now = REQUIREMENTS.map(([name]) => uiState[name]).join();
    if (now === readiness || popup !== 'open') return;
    readiness = now;
    const missing = REQUIREMENTS.find(([name]) => !uiState[name]);
    isLacking = missing !== undefined;
    const isPairing = linkStatus === BleConnectStatus.CONNECTING;
    goTo(missing?.[1] ?? (isPairing ? Step.DEVICE_PAIRING_STEP : Step.START_BLUETOOTH_CONNECT_STEP));
  }

  function followLink(status: BleConnectStatus): void {
    if (popup !== 'open' || flow.step === Step.SELECT_DEVICE_STEP) return;
    const former = linkStatus;
    linkStatus = status;
    if (status === BleConnectStatus.CONNECTING) goTo(Step.DEVICE_PAIRING_STEP);
    if (status !== BleConnectStatus.DISCONNECTED || !former || former === status) return;
    showToast({ icon: 'error', message: 't7k_app.bluetooth_interrupted_connection' });
    void send(new events.ResetStateEvent(false));
    if (!isLacking && flow.step !== Step.DEVICE_PAIRING_ERROR_STEP) goTo(Step.DEVICE_PAIRING_ERROR_STEP);
  }

  function fail(error: ProvisioningError, step: Step): void {
    flow.lastError = error;
    if (!isLacking) goTo(step);
  }

  const retryToast = () => showToast({ icon: 'warning', message: 't7k_app.bind_failed_retry' });

  const on = <E extends keyof ProvisioningEffects>(
    name: E,
    react: (effect: ProvisioningEffects[E]) => unknown,
  ) =>
    observeEffect(
      () => uiEffect[name],
      (effect) => react(effect!),
    );

  observeState(() => uiState.connectStatus, followLink);
  on('hasFoundDevice', () => {
    isFound = true;
  });
  on('connectSuccess', () => isFound && goTo(Step.START_BLE_CONFIG_REQUEST_STEP));
  on('connectFailed', (error) => isFound && !isLacking && fail(error, Step.DEVICE_PAIRING_ERROR_STEP));
  on('waitScanBleTimeOut', () => {
    const isSearching = flow.step === Step.START_BLUETOOTH_CONNECT_STEP;
    if (isSearching && !isLacking) goTo(Step.START_BLUETOOTH_CONNECT_STEP);
  });
  on('startBleConfigWifiFinish', () => goTo(Step.SELECT_WIFI_STEP));
  on('setWifiSuccess', ({ currentSetWifiStep }) => {
    const isOnline = currentSetWifiStep === SetWifiStep.CONNECT_NETWORK;
    if (uiState.isOldDevice || isOnline) goTo(Step.BIND_ACCOUNT_STEP);
  });
  on('setWifiFailed', ({ error }) => {
    if (isLacking || popup !== 'open') return;
    if (error.code === WifiErrorCode.B5) {
      flow.passwordError = error.desc;
      showToast({ icon: 'error', message: 't7k_app.incorrect_password_connection' });
      fail(error, Step.PASSWORD_INPUT_STEP);
    } else {
      flow.passwordError = '';
      retryToast();
      fail(error, Step.CONFIG_WIFI_ERROR_STEP);
    }
  });
  on('bindSuccess', () => goTo(Step.DONE_STEP));
  // Told at once, as the user may close the app on the last screen instead of leaving the popup.
  on('tokenInitSettled', () => popup === 'done' && endPairing());
  on('bindFailed', (error) => {
    if (popup !== 'open') return;
    retryToast();
    fail(error, Step.BIND_ACCOUNT_ERROR_STEP);
  });
  on('logout', leave);

  /** A machine that isn't told the end could still be found, and would be taken for the next new one. */
  const endPairing = () => send(new events.SendBleDisconnectCommandEvent());

  /** Stops everything that the popup has started. */
  function stop(): void {
    const isDone = popup === 'done';
    popup = 'closed';
    polls++;
    advance.stop();
    if (uiState.isScanning) void send(new events.StopScanDeviceEvent());
    const disconnect = () => void send(new events.DisconnectDeviceEvent());
    if (isDone) void endPairing().then(disconnect);
    else disconnect();
    const timer = setTimeout(() => pendingReset?.(), RESET_DELAY);
    pendingReset = () => {
      clearTimeout(timer);
      pendingReset = undefined;
      void send(new events.ResetStateEvent());
    };
  }

  function leave(): void {
    if (popup === 'closed') return;
    onLeave(popup === 'done');
    stop();
  }

  /** If another popup replaces this one, it was not closed before. */
  onScopeDispose(() => {
    if (popup !== 'closed') stop();
  });

  return {
    flow,
    /** The step that the machine has to complete next to get onto its network. */
    wifiStep: computed(() => uiState.currentSetWifiStep),
    isOldDevice: computed(() => uiState.isOldDevice === true),
    open,
    goTo,
    chooseModel,
    chooseWifi(wifi: WifiNetwork): void {
      flow.wifi = wifi;
      flow.passwordError = '';
      goTo(Step.PASSWORD_INPUT_STEP);
    },
    submitPassword(text: string): void {
      password = text;
      flow.passwordError = '';
      goTo(Step.BIND_WIFI_STEP);
    },
    back(): void {
      const { step } = flow;
      const isError = step === Step.CONFIG_WIFI_ERROR_STEP || step === Step.BIND_ACCOUNT_ERROR_STEP;
      flow.step = isError ? Step.SELECT_WIFI_STEP : ((step - 1) as Step);
    },
    leave,
  };
}

export type SetUpFlow = ReturnType<typeof useSetUpFlow>;
