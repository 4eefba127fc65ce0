/*
 * Feeds notices to a fake printer and looks at the dialog that then appears in the document.
 * `knifeReset()` has to come before the start notice in a test that expects a dialog, because a
 * start without it counts as another user's and shows nothing. The dialog's one button tells the
 * phase: disabled while the knife moves, enabled once the user may close it. Vue renders later
 * than the notice arrives, so most checks are repeated with `vi.waitFor` until they hold.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { nextTick } from 'vue';
import { preparePage } from '@/ext-framework/widgets/page-for-test';
import { createFakePrinter } from '../fake-printer';
import type { FilmPrinter } from '../film-printer';

let leavePage: () => void;
beforeEach(() => {
  leavePage = preparePage();
});
afterEach(() => {
  leavePage();
  vi.unstubAllGlobals();
});

const shown = () => document.querySelector<HTMLElement>('.ovd-dialog');
/**
 * Without a dialog this is an empty list, which can never equal `[true]` or `[false]`.
 */
const buttons = () => [...(shown()?.querySelectorAll('button') ?? [])];
const notice = (type: string) => ({ data: { level: 'notice', module: 'FILM_KNIFE', type } });

test('the user waits for the knife that he has sent back, but not for that of another user', async () => {
  const { ext } = createFakePrinter();
  ext.deviceCmdParsing(notice('KNIFE_RESET_START'));
  expect(shown()).toBeNull();

  await ext.knifeReset();
  ext.deviceCmdParsing(notice('KNIFE_RESET_START'));
  // Demands exactly one button, and that it is disabled.
  await vi.waitFor(() => expect(buttons().map(({ disabled }) => disabled)).toEqual([true]));
  // "Back" must not close the warning while the knife moves.
  dispatchEvent(new PopStateEvent('popstate'));
  // A dialog that wrongly closed would be in the document until Vue renders, and the next check
  // would pass.
  await nextTick();
  expect(buttons()).toHaveLength(1);
  ext.deviceCmdParsing(notice('KNIFE_RESET_DONE'));
  await vi.waitFor(() => expect(buttons().map(({ disabled }) => disabled)).toEqual([false]));
  expect(shown()!.textContent).toContain('please_remove_materials');
  // The next print has begun, and the knife will cut its film.
  ext.updateDeviceInfo({ curStatus: 'Work' });
  // The dialog itself must stay: without one, reading `textContent` throws and the wait fails.
  await vi.waitFor(() => expect(shown()!.textContent).not.toContain('please_remove_materials'));
  buttons()[0]!.click();
  await vi.waitFor(() => expect(shown()).toBeNull());
});

test.each<[string, (ext: FilmPrinter) => unknown]>([
  ['lost printer', ({ events }) => events.onDisconnect()],
  [
    'failed knife',
    ({ socketHandler }) =>
      socketHandler.showNotifyMsg({ level: 'error', module: 'FILM_KNIFE', type: 'FIND_EXCEPTION' }),
  ],
])('the waiting dialog closes for a %s', async (_, fail) => {
  const { ext } = createFakePrinter();
  // An error shown through this method opens nothing, so only the waiting dialog is watched.
  vi.spyOn(ext.ui, 'showDeviceErrorModal').mockReturnValue(undefined);
  await ext.knifeReset();
  ext.deviceCmdParsing(notice('KNIFE_RESET_START'));
  await vi.waitFor(() => expect(shown()).not.toBeNull());
  fail(ext);
  await vi.waitFor(() => expect(shown()).toBeNull());
});

test.each([
  ['"back"', () => dispatchEvent(new PopStateEvent('popstate'))],
  ['its button', () => buttons()[0]!.click()],
])('%s closes the dialog when the end of the knife’s way is never reported', async (_, leave) => {
  const { ext } = createFakePrinter();
  // Replaced before the reset, so that a timeout begun by it follows `advanceTimersByTime`.
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout'] });
  await ext.knifeReset();
  ext.deviceCmdParsing(notice('KNIFE_RESET_START'));
  vi.advanceTimersByTime(90_000);
  vi.useRealTimers();
  await vi.waitFor(() => expect(buttons().map(({ disabled }) => disabled)).toEqual([false]));
  leave();
  await vi.waitFor(() => expect(shown()).toBeNull());
});
