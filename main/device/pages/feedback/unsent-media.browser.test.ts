/*
 * Runs the real uploader, report page and view model in a browser, with the phone's functions and
 * the upload replaced by spies. The tests follow photos from their choice to the upload, through
 * slow, failing and repeated attempts, and check what the user sees and can still do meanwhile.
 * Each test unmounts what it has mounted, as the helpers search the whole document and would find
 * the remains of an earlier one.
 */
import { createPinia } from 'pinia';
import { afterEach, expect, test, vi } from 'vitest';
import { type Component, createApp, nextTick } from 'vue';
import { createI18n } from 'vue-i18n';
import { sleep } from '@/common/timing';
import { QoApi } from '@/main/services/facade';
import { vyxApp } from '@/main/shell/app/vyx-app';
import { useViewModel } from '@/main/shell/pages/view-model';
import { loadRest } from '@/ui/foundation/load-later';
import { kitInstaller } from '@/ui/installer';
import FeedbackModel from './FeedbackModel.vue';
import { emptyFeedbackData } from './feedback-data';
import { feedbackManager } from './feedback-manager';
import { feedbackUtils } from './feedback-utils';
import { FeedbackViewModel, SubmitFeedbackEvent } from './feedback-view-model';
import MyOvdUploader from './MyOvdUploader.vue';

await loadRest();
// The spies sit on objects that all tests here share, so a replaced upload would otherwise stay in
// place for the next test.
afterEach(() => void vi.restoreAllMocks());

/**
 * Searches the whole document, not just the container of the app. While the button is missing, the
 * click on undefined throws, and waitFor takes this as a reason to try again.
 */
const press = (text: string) =>
  vi.waitFor(() => {
    const buttons = [...document.querySelectorAll<HTMLElement>('button')];
    buttons.find(({ textContent }) => textContent?.includes(text))!.click();
  });

/**
 * Without messages the translation shows the keys themselves, which is why the tests look for
 * buttons by key. The warnings about missing messages are turned off for the same reason.
 */
function mount(component: Component, props = {}) {
  const app = createApp(component, props).use(kitInstaller).use(createPinia());
  app.use(createI18n({ legacy: false, missingWarn: false, fallbackWarn: false }));
  const container = document.body.appendChild(document.createElement('div'));
  return { app, container, root: app.mount(container) };
}

/**
 * Opens the uploader and takes the way through the album. The paths may be a promise, which leaves
 * the choice open until the test resolves it; this function returns before that.
 */
async function choose(paths: string[] | Promise<string[]>) {
  vi.spyOn(feedbackManager, 'selectAppPhotoFiles').mockImplementation(async () => paths);
  const { app, container, root } = mount(MyOvdUploader);
  const uploader = root as InstanceType<typeof MyOvdUploader>;
  container.querySelector<HTMLElement>('.ovd-uploader__upload')!.click();
  await press('select_from_album');
  return { app, container, uploader };
}

test("a report takes photos in an iPhone's own form as the common ones that the phone makes of them", async () => {
  vi.spyOn(QoApi, 'imageOptimize').mockResolvedValue({ tmpPath: '/tmp/a.jpg', meta: {} });
  const send = vi.spyOn(feedbackManager, 'uploadMediaFile').mockResolvedValue();
  const { app } = await choose(['/photos/a.HEIC']);
  // The upload must get the path that the optimiser returned, not the chosen .HEIC file.
  await vi.waitFor(() => expect(send.mock.lastCall?.[0]).toBe('/tmp/a.jpg'));
  app.unmount();
});

test.each(['waits', 'does without them', 'leaves'])(
  'a report is not sent without photos that still come from the cloud: the user %s',
  async (way) => {
    vi.spyOn(QoApi, 'imageOptimize').mockResolvedValue({ tmpPath: '/tmp/a.jpg', meta: {} });
    const send = vi.spyOn(feedbackManager, 'uploadMediaFile').mockResolvedValue();
    // The executor of a promise runs at once, so the function is set before it is used below,
    // which the compiler cannot see.
    let answer!: (paths: string[]) => void;
    const photos = new Promise<string[]>((resolve) => {
      answer = resolve;
    });
    const { app, container, uploader } = await choose(photos);
    await vi.waitFor(() => expect(container.querySelector('[role="status"]')).not.toBeNull());
    // Photos that are still awaited already count as a choice, but not as a finished one. If
    // selectNone were true here, the report would look like one without photos.
    expect(uploader).toMatchObject({ selectNone: false, feedBackMediasStatusOK: false });
    if (way === 'leaves') app.unmount();
    if (way === 'does without them') {
      container.querySelector<HTMLElement>('.ovd-uploader__preview-delete')!.click();
      await vi.waitFor(() => expect(uploader.selectNone).toBe(true));
    }
    // The photos arrive only now, after the user has left or removed the waiting entry. In both
    // cases they must not be uploaded any more.
    answer(['/photos/a.jpg']);
    // That nothing is sent cannot be awaited, so the test gives a wrong upload 50 ms to show
    // itself.
    await sleep(50);
    expect(send).toHaveBeenCalledTimes(way === 'waits' ? 1 : 0);
    if (way !== 'leaves') app.unmount();
  },
);

test('the user is told of photos that were not sent, and can send them again, also twice', async () => {
  // With the optimiser failing too, the chosen file itself has to be sent, as the path
  // /photos/b.png further down confirms.
  vi.spyOn(QoApi, 'imageOptimize').mockRejectedValue(new Error('no optimiser'));
  const send = vi.spyOn(feedbackManager, 'uploadMediaFile').mockRejectedValue(new Error('offline'));
  const { app, container, uploader } = await choose(['/photos/a.png', '/photos/b.png']);
  const statuses = () => uploader.feedBackMedias.map(({ status }) => status);
  await vi.waitFor(() => expect(statuses()).toEqual(['failed', 'failed']));
  await press('t7k_app.retry');
  await vi.waitFor(() => expect(statuses()).toEqual(['failed', 'failed']));

  // From here on the upload succeeds and reports an address through its callback. The second retry
  // must send both files again, or the overall status would not become OK.
  send.mockImplementation(async (path, uuid, onSuccess) => onSuccess?.(`https://store${path}`, uuid, ''));
  await press('t7k_app.retry');
  await vi.waitFor(() => expect(uploader.feedBackMediasStatusOK).toBe(true));
  expect(send.mock.lastCall?.[0]).toBe('/photos/b.png');
  expect(container.querySelector('[role="alert"]')).toBeNull();
  app.unmount();
});

test('a blank at the end of a report stays while the user writes on', async () => {
  const { app } = mount(FeedbackModel, { show: true });
  const field = await vi.waitFor(() => {
    const found = document.querySelector<HTMLTextAreaElement>('.report textarea');
    expect(found).not.toBeNull();
    return found!;
  });
  // The second text is what remains after deleting the word bed. If the page trimmed the entry and
  // wrote it back, the field would lose the blank and the next word would stick to the one before.
  for (const text of ['the bed', 'the ']) {
    field.value = text;
    field.dispatchEvent(new InputEvent('input'));
    await nextTick();
  }
  expect(field.value).toBe('the ');
  app.unmount();
});

test('the user can leave the page while his report is still being sent', async () => {
  const { app } = mount(FeedbackModel, { show: true });
  // Sets the loading state directly, so that the overlay stays for as long as the test needs it.
  useViewModel(FeedbackViewModel).updateState({ feedbackLoading: true });
  await vi.waitFor(() => {
    expect(document.querySelector('.loading-overlay')?.checkVisibility()).toBe(true);
    const back = document.querySelector('[aria-label="t7k_app.back"]')!;
    const { x, y, width, height } = back.getBoundingClientRect();
    // elementFromPoint gives the topmost element at the centre of the back button. If the overlay
    // covered the button, it would be found instead, and a tap would not reach the button.
    expect(back.contains(document.elementFromPoint(x + width / 2, y + height / 2))).toBe(true);
  });
  app.unmount();
});

test('a user who has left a report is told that it was not sent, long enough to be seen later', async () => {
  const show = vi.fn<(toast: { icon: string; duration: number }) => void>();
  vi.spyOn(vyxApp, 'modal', 'get').mockReturnValue({ showToast: show } as never);
  // Makes the sending fail without a network.
  vi.spyOn(feedbackUtils, 'getAppVersions').mockRejectedValue(new Error('offline'));
  const report = new FeedbackViewModel();
  const sent = report.feedback(new SubmitFeedbackEvent(emptyFeedbackData()));
  // The view model is destroyed while the report is still on its way, so the failure comes after
  // the user has left. The toast must be shown nevertheless.
  report.onDestroy();
  await sent;
  expect(show.mock.lastCall?.[0].icon).toBe('error');
  expect(show.mock.lastCall?.[0].duration).toBeGreaterThan(10_000);
});
