/*
 * Mounts the settings page and the debug page on an `Ew550Ext` whose calls to the press are mocks.
 * The tests work as a user does: they click buttons by their text, fill fields by their label, and
 * then look at the mocks, the collected messages or the call history. Pages react asynchronously,
 * so most results are awaited with `vi.waitFor` or `nextTick`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { nextTick } from 'vue';
import { fakeContexts } from '@/ext-framework/core/fake-ext';
import { find, findAll, preparePage, texts } from '@/ext-framework/widgets/page-for-test';
import { mountForTest } from '@/ui/mount-for-test';
import { Ew550Ext } from '../ew550-ext';
import DeviceSettings from './DeviceSettings.vue';
import Debug from './debug/Debug.vue';

let leavePage: () => void;
beforeEach(() => {
  leavePage = preparePage();
});
// Wrapped in a function because `leavePage` has no value yet when the hook is registered, and gets
// a new one before each test.
afterEach(() => leavePage());

function createPress() {
  // This storage keeps nothing, so no test finds values stored by another.
  const utils = { storage: () => ({ get() {}, set() {} }), getLocalUToken: () => '' };
  const ext = new Ew550Ext(fakeContexts({ appContext: { utils } }), 'Mobile');
  // Only these two calls exist. A test that leads to another one must add it here.
  const apis = { setDeviceInfo: vi.fn(), setConfigs: vi.fn() };
  Object.assign(ext, { apis });
  const said: string[] = [];
  // All three kinds go into one list in the order of their arrival, so `said.at(-1)` is the newest
  // message of whatever kind.
  for (const kind of ['info', 'success', 'error'] as const) {
    ext.message[kind] = (text) => void said.push(text) as never;
  }
  return { ext, apis, said };
}

/**
 * Compares the whole trimmed text, so a button that merely contains it is not clicked. Without a
 * match the test fails on the `!`.
 */
const press = (text: string) =>
  findAll('button')
    .find((button) => button.textContent?.trim() === text)!
    .click();

async function type(label: string, text: string) {
  // A dialog or group opens only after the click has been handled, so the fields are awaited.
  const fields = await vi.waitFor(() => {
    const found = findAll('input, textarea') as HTMLInputElement[];
    expect(found.length).toBeGreaterThan(0);
    return found;
  });
  // The first field whose label contains the text wins. 'select:' finds the field of `setSelect`,
  // but not the one whose label begins with 'select(11'.
  const field = fields.find(({ labels, ariaLabel }) =>
    `${ariaLabel} ${labels?.[0]?.textContent}`.includes(label),
  )!;
  field.value = text;
  // Setting `value` from a script fires no event, so without this one the page would not learn of
  // the text.
  field.dispatchEvent(new Event('input', { bubbles: true }));
}

test('the settings page writes what is valid, and says what is not', async () => {
  const { ext, apis, said } = createPress();
  const page = mountForTest(DeviceSettings, { ext });
  ext.deviceInfo = { name: 'Workshop press' };
  await vi.waitFor(() => expect(find('pre').textContent).toContain('Workshop press'));

  press('设置设备信息');
  await type('language', 'xx');
  press('确定');
  expect(said.at(-1)).toContain('语言无效');
  // ' ch' must arrive as 'CH' and 'TRUE' as true. The temperature unit was not filled in and so
  // must be absent from the call.
  await type('language', ' ch');
  await type('paramChangeConfirm', 'TRUE');
  press('确定');
  await vi.waitFor(() => expect(said.at(-1)).toBe('设置成功'));
  expect(apis.setDeviceInfo).toHaveBeenCalledWith({ data: { language: 'CH', paramChangeConfirm: true } });

  // An update without files has no URL, so the upgrade must end in an error message.
  ext.checkFirmwareHasUpdate = async () => ({ shouldUpdate: true, latestVersion: '2', files: [] }) as never;
  press('开始固件升级');
  await vi.waitFor(() => expect(said.at(-1)).toMatch(/^固件更新失败: .*missing firmware url/));
  page.unmount();
});

test('a message shows a version as text, whatever the cloud has named', async () => {
  const { ext, said } = createPress();
  const page = mountForTest(DeviceSettings, { ext });
  const latestVersion = '2<img src="x">';
  ext.checkFirmwareHasUpdate = async () => ({ shouldUpdate: true, latestVersion }) as never;
  press('检测固件更新');
  await vi.waitFor(() => expect(said).toHaveLength(1));
  // Parsed as HTML, the message must still show the tag as characters. Unescaped, it would become
  // an element and be missing from `textContent`.
  const message = Object.assign(document.createElement('p'), { innerHTML: said[0] });
  expect(message.textContent).toContain(latestVersion);
  page.unmount();
});

test('a process whose values the press refuses does not change the chosen material either', async () => {
  const { ext, apis, said } = createPress();
  // Only a write with `autoStart` is refused. A separate write of `select` would succeed, and the
  // exact list of calls below would reveal it.
  apis.setConfigs.mockImplementation(async ({ data }) => {
    if (data.hotpress?.autoStart !== undefined) throw { code: 500, message: 'refused' };
  });
  const page = mountForTest(DeviceSettings, { ext });
  press('设置流程配置');
  await type('configs', '{ "autoStart": true }');
  await type('hotpressSelect', '2');
  press('确定');
  await vi.waitFor(() => expect(said.at(-1)).toContain('refused'));
  expect(apis.setConfigs.mock.calls).toEqual([[{ data: { hotpress: { select: 2, autoStart: true } } }]]);
  page.unmount();
});

test('the settings page tells how an update has ended', () => {
  const { ext, said } = createPress();
  const page = mountForTest(DeviceSettings, { ext });
  // Four states must give two messages, as `running` says nothing.
  for (const status of ['running', 'fail', 'running', 'success'] as const) {
    ext.handleOtaUpgrade({ upgrade: { status, progressPercent: 50, totalCount: 1, currentCount: 1 } });
  }
  expect(said).toEqual(['device.firmware.failed', 'device.firmware.update_success']);
  page.unmount();
});

/** Runs a call on the debug page. */
const run = (method: string) =>
  findAll('.action-card')
    .find((card) => card.textContent?.startsWith(`${method}()`))!
    .querySelector<HTMLElement>('.debug-card__buttons button')!
    .click();

test('the debug page logs every call, also one that can not be made', async () => {
  const { ext, apis } = createPress();
  const page = mountForTest(Debug, { ext });
  // The arrow belongs to the button's text, which `press` compares as a whole.
  press('工艺配置 (ext)▶');
  await vi.waitFor(() => expect(find('.action-card')).not.toBeNull());
  const newest = () => texts('.call-history article')[0];

  // Uses the opening values of the page, 'hotpress' and true.
  run('setAutoStart');
  await vi.waitFor(() => expect(newest()).toMatch(/成功.*setAutoStart/));
  expect(apis.setConfigs).toHaveBeenCalledWith({ data: { hotpress: { autoStart: true } } });
  await type('configs (JSON)', '{');
  run('setProcessConfigs');
  await vi.waitFor(() => expect(newest()).toMatch(/失败.*setProcessConfigs.*JSON 解析失败/));
  await type('select:', '');
  await nextTick();
  run('setSelect');
  await nextTick();
  // With an empty number the click must add no entry, so the refused `setProcessConfigs` is still
  // the newest.
  expect(newest()).toContain('setProcessConfigs');
  await type('select:', '2');
  await nextTick();
  apis.setConfigs.mockRejectedValue({ code: 500, message: 'refused' });
  run('setSelect');
  // The `s` flag lets `.` cross the line breaks of a dumped error.
  await vi.waitFor(() => expect(newest()).toMatch(/失败.*setSelect.*"code": 500/s));
  page.unmount();
});

test('a calibration can be cancelled again while the first cancel has no answer', async () => {
  const { ext } = createPress();
  // A promise that never settles keeps the first cancel open, so the second click comes while it
  // is still running.
  const cancel = vi.spyOn(ext, 'cancelVacuumCalibration').mockReturnValue(new Promise(() => {}));
  const page = mountForTest(Debug, { ext });
  press('吸塑距离校准 (ext)▶');
  await vi.waitFor(() => expect(find('.action-card')).not.toBeNull());
  run('cancelVacuumCalibration');
  await vi.waitFor(() => expect(texts('.call-history article')[0]).toContain('cancelVacuumCalibration'));
  run('cancelVacuumCalibration');
  expect(cancel).toHaveBeenCalledTimes(2);
  page.unmount();
});
