import { afterEach, expect, test, vi } from 'vitest';
import { createApp, h } from 'vue';
import { createI18n } from 'vue-i18n';
import { createMemoryHistory, createRouter } from 'vue-router';
import { EventEmitter } from '@/common/events';
import { kitInstaller } from '@/ui/installer';
import { deviceManager } from '../../app';
import { AccountDevices } from '../../provisioning/run/account-devices';
import DeviceSetting from './DeviceSetting.vue';

afterEach(() => void vi.restoreAllMocks());

test('while the cloud takes a machine from the account, the page says so and takes no taps', async () => {
  const detail = { render: () => h('main') };
  const ext = Object.assign(new EventEmitter<{ unbindDevice: [] }>(), {
    connected: false,
    deviceInfo: { id: '7' },
    commonApp: { DeviceDetail: detail },
  });
  vi.spyOn(deviceManager.sessionRegistry, 'find').mockReturnValue(ext as never);
  let refuse = (_: Error) => {};
  const unbind = vi.spyOn(AccountDevices.prototype, 'unbind').mockImplementation(
    () =>
      new Promise((_, reject) => {
        refuse = reject;
      }),
  );
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [{ path: '/:page*', component: detail }],
  });
  await router.push('/deviceSetting?deviceId=7');
  const app = createApp(DeviceSetting).use(kitInstaller).use(router);
  app.use(createI18n({ legacy: false, missingWarn: false, fallbackWarn: false }));
  app.mount(document.body.appendChild(document.createElement('div')));

  for (let tap = 0; tap < 2; tap++) ext.emit('unbindDevice');
  const isLocked = () => document.body.classList.contains('ovd-toast--unclickable');
  await vi.waitFor(() => expect([isLocked(), unbind.mock.calls.length]).toEqual([true, 1]));
  refuse(new Error('no answer'));
  await vi.waitFor(() => expect(isLocked()).toBe(false));
  app.unmount();
});

test('a machine that was lost while its page was loaded leaves no empty page', async () => {
  vi.spyOn(deviceManager.sessionRegistry, 'find').mockReturnValue(undefined);
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [{ path: '/:page*', component: { render: () => h('main') } }],
  });
  await router.push('/deviceManage');
  await router.push('/deviceSetting?deviceId=7');
  const app = createApp(DeviceSetting).use(kitInstaller).use(router);
  app.use(createI18n({ legacy: false, missingWarn: false, fallbackWarn: false }));
  app.mount(document.body.appendChild(document.createElement('div')));
  await vi.waitFor(() => expect(router.currentRoute.value.path).toBe('/deviceManage'));
  app.unmount();
});
