/*
 * Mounts the settings page with a fake extension whose methods are replaced, and checks what the
 * page does when its user or its machine has gone in the meantime.
 */
import { expect, test, vi } from 'vitest';
import { h } from 'vue';
import { mountForTest } from '@/ui/mount-for-test';
import { createFakeExt } from '../../core/fake-ext';
import DeviceDetail from './DeviceDetail.vue';

test.each([
  ['stays', 1],
  ['has left', 0],
])('a user who %s gets %i offers of new firmware on the page', async (state, offers) => {
  const ext = createFakeExt();
  const showNewFirmwareDialog = vi.fn();
  let check = async () => {};
  const DeviceSetting = ({ checkUpdateFirmware }: { checkUpdateFirmware: typeof check }) => {
    // Keeps the function that the page hands to the model's component, so that the test can call
    // it as a button would.
    check = checkUpdateFirmware;
    return h('p');
  };
  // Without declared props, Vue would pass a kebab-case attribute on under that very name, and the
  // camel-case parameter would be undefined.
  DeviceSetting.props = ['checkUpdateFirmware'];
  Object.assign(ext, {
    uiApp: { DeviceSetting },
    initDeviceInfo: async () => {},
    checkFirmwareShouldUpdate: async () => ({ shouldUpdate: true }),
    showNewFirmwareDialog,
  });
  const page = mountForTest(DeviceDetail, { ext });
  const checked = check();
  // The check has started but not been awaited, so the page goes away while the answer is still
  // pending.
  if (state === 'has left') page.unmount();
  await checked;
  expect(showNewFirmwareDialog).toHaveBeenCalledTimes(offers);
  if (state === 'stays') page.unmount();
});

test.each([
  ['leaves a machine that was lost meanwhile', false, 1],
  ['stays at one that is there', true, 0],
])('a page that opens %s', (_, connected, times) => {
  const ext = createFakeExt();
  Object.assign(ext, { initDeviceInfo: async () => {}, checkFirmwareShouldUpdate: async () => undefined });
  ext.deviceInfo.connected = connected;
  const onDisconnected = vi.fn();
  mountForTest(DeviceDetail, { ext, onDisconnected }).unmount();
  expect(onDisconnected).toHaveBeenCalledTimes(times);
});
