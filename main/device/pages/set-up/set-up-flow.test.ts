/*
 * Drives useSetUpFlow without a phone or a machine. A fake view model records the names of the
 * events sent to it, and the tests play the machine by writing state and effects through report.
 * Fake timers stand for the waits between permission checks and before the reset. The flow module
 * keeps a pending reset between popups, so each test has to run its timers out before the next
 * begins.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { type EffectScope, effectScope, nextTick, shallowReactive } from 'vue';
import {
  initialReadiness,
  initialRun,
  type ProvisioningEffects,
  type Readiness,
} from '../../provisioning/run/run-state';
import { ConfigWifiPopupStep as Step } from './popup-step';
import { type SetUpFlow, useSetUpFlow } from './set-up-flow';

const READY: Readiness = {
  isGpsOn: true,
  isBluetoothOpen: true,
  hasLocationPermission: true,
  hasBluetoothPermission: true,
};

let scope: EffectScope;
let setUp: SetUpFlow;
let sent: string[];
let left: boolean[];
let isShown: boolean;
/** The result of the next check of the phone. */
let phone: Readiness;
/**
 * Outlives the single popup, as the real view model is shared too. beforeEach resets this state,
 * but not the effects.
 */
const uiState = shallowReactive({ ...initialReadiness(), ...initialRun() });
const uiEffect = shallowReactive<Partial<ProvisioningEffects>>({});

function openPopup() {
  // Stopping this scope disposes the flow, as when the popup is taken off the screen.
  scope = effectScope(true);
  isShown = true;
  setUp = scope.run(() =>
    useSetUpFlow({
      viewModel: {
        uiState,
        uiEffect,
        async sendEvent(event: object) {
          sent.push(event.constructor.name);
          // Only the permission check gets an answer. The results of all other events must be
          // reported by the test.
          if (event.constructor.name === 'CheckPermissionEvent') Object.assign(uiState, phone);
        },
      },
      isShown: () => isShown,
      showToast: () => {},
      onLeave(isDone) {
        isShown = false;
        left.push(isDone);
      },
    }),
  )!;
  setUp.open();
}

/**
 * State goes in before the effects, because handlers such as setWifiSuccess read uiState. Effects
 * are noticed by identity, so pass a new object each time.
 */
async function report(effects: Partial<ProvisioningEffects>, state: object = {}) {
  Object.assign(uiState, state);
  Object.assign(uiEffect, effects);
  await nextTick();
}

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

/**
 * chooseModel doesn't return its polling, so passing 0 ms lets the first check settle without
 * reaching the next one.
 */
async function choose(model = 'Tarvo') {
  setUp.chooseModel(model);
  await pass(0);
}

/**
 * Walks through steps 7, 8, 15, 9 and 10 to BIND_WIFI_STEP, 11. hasFoundDevice has to come first,
 * as the flow ignores connectSuccess before it.
 */
async function enterPassword() {
  await choose();
  await report({ hasFoundDevice: {} }, { connectStatus: 'CONNECTING' });
  await report({ connectSuccess: {} }, { connectStatus: 'CONNECTED' });
  await report({ startBleConfigWifiFinish: {} });
  setUp.chooseWifi({ name: 'Workshop', signal: '-50' });
  setUp.submitPassword('password');
}

beforeEach(() => {
  vi.useFakeTimers();
  Object.assign(uiState, initialReadiness(), initialRun());
  sent = [];
  left = [];
  phone = READY;
  // Comes last, as opening may already send events into `sent`.
  openPopup();
});

afterEach(async () => {
  scope.stop();
  // Outlasts the 500 ms before the reset and the 6000 ms between checks. A reset left pending
  // would show up in the next test's events.
  await pass(10_000);
  vi.useRealTimers();
});

it('leads from the model to the end', async () => {
  expect(setUp.flow.step).toBe(Step.SELECT_DEVICE_STEP);
  await enterPassword();
  expect(setUp.flow.step).toBe(Step.BIND_WIFI_STEP);
  // Reaching the router isn't enough; only connectNetwork leads on to the account.
  await report({ setWifiSuccess: { currentSetWifiStep: 'connectRouter' } });
  expect(setUp.flow.step).toBe(Step.BIND_WIFI_STEP);
  await report({ setWifiSuccess: { currentSetWifiStep: 'connectNetwork' } });
  await report({ bindSuccess: {} });
  expect(setUp.flow.step).toBe(Step.DONE_STEP);
  // The machine has ended the link, and the user may switch off Bluetooth.
  phone = { ...READY, isBluetoothOpen: false };
  await report({}, { connectStatus: 'DISCONNECTED' });
  // One full interval, so that a check sees Bluetooth switched off and still doesn't move the
  // finished popup.
  await pass(6000);
  expect(setUp.flow.step).toBe(Step.DONE_STEP);
  // A search that was started by a retry has still found the machine.
  await report({ connectSuccess: {} });
  expect(setUp.flow.step).toBe(Step.DONE_STEP);
  setUp.leave();
  expect(left).toEqual([true]);
});

describe('what the phone lacks', () => {
  // If several things are missing, the order of the flow's requirements decides: GPS, Bluetooth,
  // location, then the Bluetooth permission.
  it.each([
    [{}, Step.START_BLUETOOTH_CONNECT_STEP],
    [{ hasBluetoothPermission: false }, Step.NOT_BLUETOOTH_PERMISSION_STEP],
    [{ hasLocationPermission: false, hasBluetoothPermission: false }, Step.NOT_LOCATION_PERMISSION_STEP],
    [{ isBluetoothOpen: false, hasLocationPermission: false }, Step.NOT_OPEN_BLUETOOTH_STEP],
    [initialReadiness(), Step.NOT_OPEN_GPS_STEP],
  ])('%o leads to %i', async (lacking, step) => {
    phone = { ...READY, ...lacking };
    await choose();
    expect(setUp.flow.step).toBe(step);
    phone = READY;
    await pass(6000);
    expect(setUp.flow.step).toBe(Step.START_BLUETOOTH_CONNECT_STEP);
  });

  it('leads away from the picker also when an earlier popup has left everything granted', async () => {
    // The first check must count as a change even if all is granted. It does, because open empties
    // the remembered result.
    Object.assign(uiState, READY);
    await choose();
    expect(setUp.flow.step).toBe(Step.START_BLUETOOTH_CONNECT_STEP);
  });
});

describe('failures', () => {
  const failure = (code: string): Partial<ProvisioningEffects> => ({
    setWifiFailed: { currentSetWifiStep: 'setWifiInfo', error: { code, desc: 'reason' } },
  });

  it.each([
    ['5', Step.PASSWORD_INPUT_STEP, 'reason'],
    ['4', Step.CONFIG_WIFI_ERROR_STEP, ''],
  ])('Wi-Fi code %s leads to %i', async (code, step, passwordError) => {
    await enterPassword();
    await report(failure(code));
    expect(setUp.flow).toMatchObject({ step, passwordError, lastError: { code, desc: 'reason' } });
    // From the password screen this is 10 - 1 = 9. The error screen is 5 and would lead to 4, so
    // the flow sends it to 9 explicitly.
    setUp.back();
    expect(setUp.flow.step).toBe(Step.SELECT_WIFI_STEP);
  });

  it('a lost link leads to the pairing again', async () => {
    await enterPassword();
    sent = [];
    await report({}, { connectStatus: 'DISCONNECTED' });
    expect([setUp.flow.step, ...sent]).toEqual([Step.DEVICE_PAIRING_ERROR_STEP, 'ResetStateEvent']);
    setUp.goTo(Step.START_BLUETOOTH_CONNECT_STEP);
    expect(sent.at(-1)).toBe('ScanAndConnectDeviceEvent');
  });

  it('a machine that was added is told the end before its link ends', async () => {
    await enterPassword();
    await report({ bindSuccess: {} });
    sent = [];
    setUp.leave();
    // The disconnect is sent only after the promise of the first command has resolved.
    await nextTick();
    expect(sent).toEqual(['SendBleDisconnectCommandEvent', 'DisconnectDeviceEvent']);
  });

  it('a machine that was added is told the end also when the user stays on the last screen', async () => {
    await enterPassword();
    sent = [];
    // The command needs a popup that is already done, so bindSuccess has to take effect before
    // tokenInitSettled.
    await report({ bindSuccess: {}, tokenInitSettled: { outcome: 'skipped' } });
    expect(sent).toEqual(['SendBleDisconnectCommandEvent']);
  });

  it('nothing moves a popup that was left', async () => {
    await enterPassword();
    setUp.leave();
    await report({ bindSuccess: {}, ...failure('4') });
    expect([setUp.flow.step, left]).toEqual([Step.BIND_WIFI_STEP, [false]]);
  });
});

it('a popup that takes the place of another begins with a clean slate', async () => {
  await choose();
  sent = [];
  scope.stop();
  openPopup();
  // Stopping the old scope disconnects, and opening the new popup brings the pending reset
  // forward.
  expect(sent).toEqual(['DisconnectDeviceEvent', 'ResetStateEvent']);
  await choose();
  sent = [];
  // Longer than the 500 ms of the reset and shorter than the 6000 ms between checks, so a second
  // reset would be the event to show up here.
  await pass(1000);
  expect(sent).toEqual([]);
});
