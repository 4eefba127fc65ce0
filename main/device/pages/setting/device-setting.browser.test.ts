/*
 * Mounts DeviceSetting in a real DOM with a router that keeps its history in memory, while the
 * session registry is mocked. The first two tests share `openSettings`, which also mocks the
 * cloud's unbinding and hands back the means to steer it; they check when taps are locked. The
 * last two build their own router, because they need earlier pages in its history to see where the
 * user ends up once the machine is gone.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { type Component, createApp, h, nextTick, resolveComponent } from 'vue';
import { createI18n } from 'vue-i18n';
import { createMemoryHistory, createRouter, RouterView } from 'vue-router';
import { EventEmitter } from '@/common/events';
import { PageStackPlugin } from '@/main/shell/pages/page-stack-plugin';
import { kitInstaller } from '@/ui/installer';
import { deviceManager } from '../../app';
import { AccountDevices } from '../../provisioning/run/account-devices';
import { devicePages } from '../device-pages';
import DeviceSetting from './DeviceSetting.vue';

// The spies sit on the shared registry and on a prototype, so without this they would reach into
// the next test.
afterEach(() => void vi.restoreAllMocks());

async function openSettings(machine: object) {
  const detail = { render: () => h('main') };
  // `machine` is spread last, so a test can add fields such as `connected` or replace the
  // defaults.
  const ext = Object.assign(new EventEmitter<{ unbindDevice: [] }>(), {
    deviceInfo: { id: '7' },
    commonApp: { DeviceDetail: detail },
    ...machine,
  });
  vi.spyOn(deviceManager.sessionRegistry, 'find').mockReturnValue(ext as never);
  // Does nothing until the mocked unbinding is called; only then is there a promise to reject. The
  // unbinding stays pending until that happens.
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

  const isLocked = () => document.body.classList.contains('ovd-toast--unclickable');
  // `refuse` is wrapped so that the variable is read at the time of the call. Handed out directly,
  // it would still be the empty function from above.
  return { app, ext, unbind, isLocked, refuse: () => refuse(new Error('no answer')) };
}

test('while the cloud takes a machine from the account, the page says so and takes no taps', async () => {
  const { app, ext, unbind, isLocked, refuse } = await openSettings({ connected: false });
  // Two requests in a row must lead to one call of the cloud, as the expected count of 1 shows.
  for (let tap = 0; tap < 2; tap++) ext.emit('unbindDevice');
  await vi.waitFor(() => expect([isLocked(), unbind.mock.calls.length]).toEqual([true, 1]));
  refuse();
  await vi.waitFor(() => expect(isLocked()).toBe(false));
  app.unmount();
});

test('who leaves while the machine is still asked whether it works can tap on the next page', async () => {
  let answer = () => {};
  const hearState = () =>
    new Promise<void>((resolve) => {
      answer = resolve;
    });
  const { app, ext, unbind, isLocked } = await openSettings({ connected: true, delivery: { hearState } });
  ext.emit('unbindDevice');
  // The page goes before the machine answers, so the unbinding starts when there is no page left
  // to release a lock.
  app.unmount();
  answer();
  await vi.waitFor(() => expect(unbind).toHaveBeenCalled());
  // The mocked unbinding is still pending here, so a lock set for it would still be on the body.
  expect(isLocked()).toBe(false);
});

test('a machine that was lost while its page was loaded leaves no empty page', async () => {
  vi.spyOn(deviceManager.sessionRegistry, 'find').mockReturnValue(undefined);
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [{ path: '/:page*', component: { render: () => h('main') } }],
  });
  // Gives the history an entry before the settings, which is where the test expects to land.
  await router.push('/deviceManage');
  await router.push('/deviceSetting?deviceId=7');
  const app = createApp(DeviceSetting).use(kitInstaller).use(router);
  app.use(createI18n({ legacy: false, missingWarn: false, fallbackWarn: false }));
  app.mount(document.body.appendChild(document.createElement('div')));
  await vi.waitFor(() => expect(router.currentRoute.value.path).toBe('/deviceManage'));
  app.unmount();
});

test('"Back" leads past the settings of a machine that was lost behind a later page', async () => {
  const page = { render: () => h('main') };
  const ext = { commonApp: { DeviceDetail: page }, on: () => {}, off: () => {} };
  const find = vi.spyOn(deviceManager.sessionRegistry, 'find').mockReturnValue(ext as never);
  // The app's own route record is used, so that its settings take part in how the page stack
  // treats the page.
  const settings = devicePages.find(({ path }) => path === '/deviceSetting')!;
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [settings, { path: '/:page*', component: page }],
  });
  const app = createApp(() =>
    h(RouterView, null, {
      default: ({ Component }: { Component?: Component }) =>
        h(resolveComponent('PageStackView'), null, { default: () => Component && [h(Component)] }),
    }),
  );
  app.use(PageStackPlugin, { router }).use(router).use(kitInstaller);
  app.use(createI18n({ legacy: false, missingWarn: false, fallbackWarn: false }));
  app.mount(document.body.appendChild(document.createElement('div')));
  for (const path of ['/deviceManage', '/deviceSetting?deviceId=7', '/later']) {
    await router.push(path);
    // Lets each page render before the next push; otherwise the settings might never be mounted
    // beneath the later page.
    await nextTick();
  }
  // The machine is lost only while `/later` is on top. One step back leads to the settings, so
  // reaching `/deviceManage` takes a further step that the test doesn't make itself.
  find.mockReturnValue(undefined);
  router.back();
  await vi.waitFor(() => expect(router.currentRoute.value.path).toBe('/deviceManage'));
  app.unmount();
});
