/*
 * Checks that a network's password reaches a machine over the LAN and is refused once the cloud
 * alone is left. The commands that the simulated machine hears are the proof, not just the app's
 * answer.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { FennowMaxExt } from '@/exts/FennowMax/device/fennow-max-ext';
import { Lr310Ext } from '@/exts/LR310/device/lr310-ext';
import { Lr390Ext } from '@/exts/LR390/lr390-ext';
import { leaveLan } from './join-extension';
import { createExtension, linkForTest } from './linked-extension';
import { startTestMachines } from './test-machines';

const machines = await startTestMachines();
beforeEach(() => {
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} });
  return () => vi.unstubAllGlobals();
});

test.each([
  ['LR390SIM0090', Lr390Ext],
  ['HN690SIM0020', FennowMaxExt],
  ['LR310SIM0008', Lr310Ext],
])('%s is given the password of a network directly, never through the cloud', async (sn, Ext) => {
  const machine = machines.machineOf(sn);
  const ext = createExtension(Ext);
  await linkForTest(ext, machine);
  const heard: string[] = [];
  machine.on('command', ({ path }) => void heard.push(path));
  const apis = ext.apis as unknown as Record<'configWifi', (request: object) => Promise<unknown>>;
  const configWifi = () => apis.configWifi({ data: { username: 'Workshop', passwd: 'orvel123' } });
  await configWifi();
  expect(heard).toContain('/wifi/credentials');
  // The listener holds this same array, so it is emptied in place.
  heard.length = 0;
  leaveLan(ext, machine);
  await expect(configWifi()).rejects.toMatchObject({ code: 'COMMON_CLOUD_ONLY' });
  // The rejection alone would not show that nothing had been sent before it.
  expect(heard).not.toContain('/wifi/credentials');
});
