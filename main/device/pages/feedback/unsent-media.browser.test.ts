import { createPinia } from 'pinia';
import { afterEach, expect, test, vi } from 'vitest';
import { createApp } from 'vue';
import { createI18n } from 'vue-i18n';
import { QoApi } from '@/main/services/facade';
import { loadRest } from '@/ui/foundation/load-later';
import { kitInstaller } from '@/ui/installer';
import { feedbackManager } from './feedback-manager';
import MyOvdUploader from './MyOvdUploader.vue';

await loadRest();
afterEach(() => void vi.restoreAllMocks());

test('photos that were not sent are told, and can be sent again, also twice', async () => {
  vi.spyOn(QoApi, 'imageOptimize').mockRejectedValue(new Error('no optimiser'));
  vi.spyOn(feedbackManager, 'selectAppPhotoFiles').mockResolvedValue(['/photos/a.png', '/photos/b.png']);
  const send = vi.spyOn(feedbackManager, 'uploadMediaFile').mockRejectedValue(new Error('offline'));
  const app = createApp(MyOvdUploader).use(kitInstaller).use(createPinia());
  app.use(createI18n({ legacy: false, missingWarn: false, fallbackWarn: false }));
  const container = document.body.appendChild(document.createElement('div'));
  const uploader = app.mount(container) as InstanceType<typeof MyOvdUploader>;
  const press = (text: string) =>
    vi.waitFor(() => {
      const buttons = [...document.querySelectorAll<HTMLElement>('button')];
      buttons.find(({ textContent }) => textContent?.includes(text))!.click();
    });
  container.querySelector<HTMLElement>('.ovd-uploader__upload')!.click();
  await press('select_from_album');

  const statuses = () => uploader.feedBackMedias.map(({ status }) => status);
  await vi.waitFor(() => expect(statuses()).toEqual(['failed', 'failed']));
  await press('t7k_app.retry');
  await vi.waitFor(() => expect(statuses()).toEqual(['failed', 'failed']));

  send.mockImplementation(async (path, uuid, onSuccess) => onSuccess?.(`https://store${path}`, uuid, ''));
  await press('t7k_app.retry');
  await vi.waitFor(() => expect(uploader.feedBackMediasStatusOK).toBe(true));
  expect(send.mock.lastCall?.[0]).toBe('/photos/b.png');
  expect(container.querySelector('[role="alert"]')).toBeNull();
  app.unmount();
});
