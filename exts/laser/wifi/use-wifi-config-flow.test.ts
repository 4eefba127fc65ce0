/*
 * Runs the Wi-Fi wizard against a fake laser and a fake clock, so that half a minute of polling
 * takes no real time. The helper start sets the machine's answers and leaves the wizard at the
 * password step with 'Home' selected. Tests that reach the polling start handleConfigWifi without
 * awaiting it and then move the clock, since its pauses end only when the clock moves.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFakeLaser, useFakePage } from '../fake-laser';
import { useWifiConfigFlow, WifiWizardStep } from './use-wifi-config-flow';

useFakePage();
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const PASSWORD = 'hunter2hunter2';
const { PASSWORD_INPUT_STEP, SELECT_WIFI_STEP, DONE_STEP } = WifiWizardStep;

/**
 * By default the machine takes the password. Without an ssid it has an address but doesn't name
 * its network, which the wizard accepts as joined.
 */
function start(ip: string, ssid?: string, configWifi: () => unknown = () => ({})) {
  const askIp = vi.fn(() => ip);
  const ext = createFakeLaser(undefined, {
    apis: { ip: askIp, deviceInfo: () => ({ wlan: { ssid } }), configWifi },
  });
  const logs = [vi.spyOn(ext, 'logInfo'), vi.spyOn(ext, 'logError')];
  // handleConfigWifi awaits this after the polling and before it changes the step. Here it
  // resolves at once.
  ext.initDeviceInfo = async () => undefined as never;
  const flow = useWifiConfigFlow(ext, (key) => key);
  flow.handleSelectedWifi({ name: 'Home' });
  return { ext, flow, askIp, logged: () => JSON.stringify(logs.map(({ mock }) => mock.calls)) };
}

// A machine that has joined is asked once. Without a usable address, or in 'Former' instead of
// 'Home', it is asked in all 15 attempts, and as it did answer, the password is blamed.
test.each([
  ['joins', '10.0.0.7', 'Home', DONE_STEP, undefined, 1],
  ['does not tell its network', '10.0.0.7', undefined, DONE_STEP, undefined, 1],
  ['gets no address', '0.0.0.0', undefined, PASSWORD_INPUT_STEP, 't7k_app.error_bind_wifi_b5', 15],
  ['falls back', '10.0.0.7', 'Former', PASSWORD_INPUT_STEP, 't7k_app.error_bind_wifi_b5', 15],
])('a machine that %s', async (_, ip, ssid, step, error, polls) => {
  const { flow, askIp } = start(ip, ssid);
  void flow.handleConfigWifi(PASSWORD);
  // 15 pauses of 2000 ms make 30 000 ms, so the last attempt still falls within this time.
  await vi.advanceTimersByTimeAsync(30_000);
  expect([flow.currentStep, flow.inputPwdError, flow.configWifiLoading]).toEqual([step, error, false]);
  expect(askIp).toHaveBeenCalledTimes(polls);
});

test('a machine that has yet to leave its network has not joined it again', async () => {
  const { flow, askIp } = start('10.0.0.7', 'Home');
  void flow.handleConfigWifi(PASSWORD);
  // The first question comes after 2000 ms. At 1000 ms the machine still has its address in
  // 'Home', and a wizard that asked at once would take that for success.
  await vi.advanceTimersByTimeAsync(1000);
  askIp.mockReturnValue('');
  await vi.advanceTimersByTimeAsync(30_000);
  expect(flow.inputPwdError).toBe('t7k_app.error_bind_wifi_b5');
});

test('a machine that takes the password and then keeps silent has not refused it', async () => {
  const { flow, askIp } = start('');
  // Each question fails, so the last one counts as unheard and the message is a timeout instead of
  // a wrong password.
  askIp.mockImplementation(() => {
    throw new Error('timeout');
  });
  void flow.handleConfigWifi(PASSWORD);
  await vi.advanceTimersByTimeAsync(30_000);
  expect(flow.inputPwdError).toBe('device.setting.req_timeout');
});

// Each of the two conditions has to make the machine count as in use, and the wizard must find
// that out before it sends anything.
test.each<[string, (ext: ReturnType<typeof createFakeLaser>) => unknown]>([
  ['at work', ({ deviceInfo }) => Object.assign(deviceInfo, { currentStatus: 'START_PROCESS' })],
  ['between two steps', ({ delivery }) => vi.spyOn(delivery, 'isJobAtRest', 'get').mockReturnValue(true)],
])('a machine %s stays in the network through which another phone may have to stop it', async (_, burn) => {
  const configWifi = vi.fn();
  const { ext, flow } = start('', '', configWifi);
  burn(ext);
  await flow.handleConfigWifi(PASSWORD);
  expect(flow.inputPwdError).toBe('device.process.device_is_working');
  expect(configWifi).not.toHaveBeenCalled();
});

test('a refused request says so, and its password reaches no log', async () => {
  const { flow, logged } = start('', '', () => {
    throw new Error(`timeout: {"passwd":"${PASSWORD}"}`);
  });
  // This can be awaited without moving the clock, as the request fails before the first pause.
  await flow.handleConfigWifi(PASSWORD);
  expect(flow.inputPwdError).toBe('t7k_app.failed_please_try');
  expect(logged()).toContain('handleConfigWifi');
  expect(logged()).not.toContain(PASSWORD);
});

test('leaving the password step ends the waiting, also when the user comes back at once', async () => {
  const { flow, askIp } = start('');
  void flow.handleConfigWifi(PASSWORD);
  // Just past the first question at 2000 ms, so askIp has been called once when the user goes
  // back.
  await vi.advanceTimersByTimeAsync(2100);
  flow.handleBack();
  expect(flow.currentStep).toBe(SELECT_WIFI_STEP);
  // The wizard is at the password step again, so the step alone can't tell the old waiting that it
  // is over. The count of visits does: at 4000 ms the old loop wakes, sees another visit and ends
  // without asking.
  flow.handleSelectedWifi({ name: 'Other' });
  await vi.advanceTimersByTimeAsync(40_000);
  expect(askIp).toHaveBeenCalledTimes(1);
  expect(flow.inputPwdError).toBeUndefined();
});
