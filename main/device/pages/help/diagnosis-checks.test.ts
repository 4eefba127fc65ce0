/*
 * Runs the diagnosis of a connection against a phone made of simple functions and compares the
 * final status of its three checks: wifi, vpn and stability. Every case starts from a phone on
 * which all is well and replaces only the answers it is about. Fake timers let slow pings and
 * pauses pass at once.
 */
import { expect, test, vi } from 'vitest';
import { type DiagnosedDevice, type DiagnosisPhone, runDiagnosis } from './diagnosis-checks';

const boundLaser: DiagnosedDevice = { isBind: true, wifi: 'Workshop', domain: '192.168.0.9' };

/**
 * With the default of Infinity the diagnosis is never stopped. Otherwise it counts as stopped once
 * it has published stopAfter times, as if the page had been closed at that moment.
 */
async function diagnose(device: DiagnosedDevice, answers: Partial<DiagnosisPhone>, stopAfter = Infinity) {
  vi.useFakeTimers();
  const phone: DiagnosisPhone = {
    mayReadWifiName: async () => true,
    getWifiName: async () => 'Workshop',
    isVpnOpen: async () => false,
    ping: async () => true,
    ...answers,
  };
  let published = 0;
  const run = runDiagnosis(device, phone, {
    publish: () => published++,
    isStopped: () => published >= stopAfter,
    onError: () => undefined,
  });
  // The timers must run before the result is awaited: with the fake clock standing still, a
  // diagnosis that waits for one would never end.
  await vi.runAllTimersAsync();
  vi.useRealTimers();
  return Object.fromEntries((await run).map(({ type, status }) => [type, status]));
}

const answerAfter = (ms: number) => () =>
  new Promise<boolean>((resolve) => setTimeout(() => resolve(true), ms));
const fails = () => Promise.reject(new Error('原生处理超时'));
const allPassed = { wifi: 'success', vpn: 'success', stability: 'success' };

// What cannot be found out does not count as a failure of the Wi-Fi or VPN check: null, an unknown
// network or a rejected call all pass. An empty network name, however, means that the Wi-Fi is off
// and fails. A ping is stricter, as a rejected one counts against the stability. Answers after
// 1000 ms still pass and those after 1100 ms fail, so the limit lies between them.
test.each<[string, DiagnosedDevice, Partial<DiagnosisPhone>, object]>([
  ['all is well', boundLaser, {}, allPassed],
  ['the Wi-Fi is off', boundLaser, { getWifiName: async () => '' }, { ...allPassed, wifi: 'fail' }],
  [
    'the phone is on another net',
    boundLaser,
    { getWifiName: async () => 'Home' },
    { ...allPassed, wifi: 'fail' },
  ],
  ["the phone's net is not known", boundLaser, { getWifiName: async () => null }, allPassed],
  ["the phone's location is off", boundLaser, { getWifiName: async () => '<unknown ssid>' }, allPassed],
  ["the machine's net is not known", { ...boundLaser, wifi: undefined }, {}, allPassed],
  ['the machine hangs on the cable', { usbIp: '10.0.0.1' }, { getWifiName: fails }, allPassed],
  [
    'the user keeps the location',
    boundLaser,
    { mayReadWifiName: async () => false, getWifiName: fails },
    allPassed,
  ],
  ['a VPN is on', boundLaser, { isVpnOpen: async () => true }, { ...allPassed, vpn: 'fail' }],
  ['the phone does not answer', boundLaser, { getWifiName: fails, isVpnOpen: fails }, allPassed],
  ['the machine is off', boundLaser, { ping: async () => false }, { ...allPassed, stability: 'fail' }],
  ['a ping takes too long', boundLaser, { ping: fails }, { ...allPassed, stability: 'fail' }],
  ['the pings take a second each', boundLaser, { ping: answerAfter(1000) }, allPassed],
  ['the pings take longer', boundLaser, { ping: answerAfter(1100) }, { ...allPassed, stability: 'fail' }],
  ['no address is known', { isBind: true, wifi: 'Workshop' }, {}, { ...allPassed, stability: 'fail' }],
])('when %s', async (_, device, answers, expected) => {
  expect(await diagnose(device, answers)).toEqual(expected);
});

test('a diagnosis whose page was closed ends before its next check', async () => {
  const ping = vi.fn(async () => true);
  // The stop comes with the third publication. By then the VPN check has no result yet, so it
  // stays pending, and the pings that would follow are never sent.
  expect(await diagnose(boundLaser, { ping }, 3)).toMatchObject({ vpn: 'pending' });
  expect(ping).not.toHaveBeenCalled();
});
