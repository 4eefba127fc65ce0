/*
 * Checks the layout of the empty device list in a real browser, with the German texts and a
 * hand-built copy of the sheet's markup, so that the stylesheet applies without the whole
 * selector.
 */
import { expect, onTestFinished, test } from 'vitest';
import { page } from 'vitest/browser';
import { createApp, h } from 'vue';
import { createI18n } from 'vue-i18n';
import german from '@/main/lang/kTranslator/de/language.json';
import { kitInstaller } from '@/ui/installer';
import '@/ui/mount-for-test';
import DeviceListUI from '../list/DeviceListUI.vue';
import './select-device.css';

test('on a small phone, who has no machine sees what he can do without scrolling', async () => {
  await page.viewport(375, 667);
  // Puts the viewport back even if an expectation fails.
  onTestFinished(() => page.viewport(414, 896));
  const emptyList = {
    isLoading: false,
    isShowInPopUp: true,
    emptyDescription: 't7k_app.available_processing_equipment',
  };
  const sheet = () =>
    h('div', { class: 'select-device' }, [
      h('header'),
      h('div', { class: 'device-list-frame', style: 'overflow: auto' }, [h(DeviceListUI, emptyList)]),
      h('button', { class: 'select-device__help' }),
    ]);
  const app = createApp(sheet).use(kitInstaller);
  app.use(createI18n({ legacy: false, locale: 'de', messages: { de: german as never } }));
  app.mount(document.body.appendChild(document.createElement('div')));
  const frame = document.querySelector('.device-list-frame')!;
  expect(frame.querySelectorAll('.ovd-button')).toHaveLength(2);
  // The frame scrolls on overflow, and scrollHeight exceeds clientHeight as soon as its content is
  // too tall. Equal values mean that both buttons fit.
  expect(frame.scrollHeight).toBe(frame.clientHeight);
  app.unmount();
});
