/*
 * Checks what the user is told about a device: the level and texts of alarms, the device name in
 * front of warnings, and the link in the error help. The tests with a fake extension spy on its
 * messages to the native screens and to the page, since the two get different texts.
 */
import { expect, test, vi } from 'vitest';
import { createFakeExt } from '../fake-ext';
import { toAlarmLevel, toDeviceAlarm } from './device-alarm';
import { errorHelpHtml } from './error-help';
import { warnOnAllScreens } from './native-warning';

// Case is ignored, and a missing level becomes the text "undefined", which falls to the default
// like "info".
test.each([
  ['Warnning', 'warning'],
  ['WARNING', 'warning'],
  ['fatal', 'fatal'],
  ['info', 'error'],
  [undefined, 'error'],
])('the alarm level %s is sent as %s', (level, sent) => {
  expect(toAlarmLevel(level)).toBe(sent);
});

test('an alarm takes its texts from the error, else from its message key', () => {
  const device = {
    id: 'PV210',
    deviceInfo: { deviceId: '7', name: 'Mine' },
    // Marks what has been translated. "Lid" comes back unchanged, like a text that is no message
    // key.
    formatMsg: (key: string) => (key === 'Lid' ? key : `<${key}>`),
  };
  // The title is the error's own. There is no content, so the message comes from the key
  // "device.e1.content".
  expect(toDeviceAlarm({ code: 'E1', msg: 'device.e1', title: 'Lid' }, device)).toMatchObject({
    deviceId: '7',
    deviceCode: 'PV210',
    deviceName: 'Mine',
    title: 'Lid',
    message: '<device.e1.content>',
    level: 'error',
    ignore: false,
    code: 'E1',
  });
  expect(toDeviceAlarm({}, device)).toMatchObject({ title: '', message: '', code: '' });

  const named = { title: 't7k_hot', content: 'a\nb' };
  // Each line is a key of its own and is translated separately. With useNativeI18n the keys go out
  // untouched.
  expect(toDeviceAlarm(named, device)).toMatchObject({ title: '<t7k_hot>', message: '<a>\n<b>' });
  expect(toDeviceAlarm({ ...named, useNativeI18n: true }, device)).toMatchObject({ message: 'a\nb' });
});

test('warnings and notices name their device if it is not the current one, on the page, too', () => {
  const ext = createFakeExt({ appContext: { instanceId: '' } });
  ext.deviceInfo = { name: 'Mine <1>' };
  const told = vi.spyOn(ext, 'emitExtMsg');
  const shown = vi.spyOn(ext.ui, 'showGlobalMessage');
  warnOnAllScreens(ext, 'lid');
  // Until the user looks at the page again, another machine may be the current one.
  vi.stubGlobal('document', { hidden: true });
  // The hidden page changes just the page's text. The native toast still has no name, because no
  // other machine is the current one.
  warnOnAllScreens(ext, 'lid');
  // The page counts as visible again, so from here on the name is due to the other current machine
  // alone.
  vi.unstubAllGlobals();
  Object.assign(ext.appContext, { instanceId: 'PV210:other' });
  warnOnAllScreens(ext, 'lid');
  ext.message.info('done');
  expect(told.mock.calls.map(([, payload]) => (payload as { text: string }).text)).toEqual([
    'lid',
    'lid',
    'Mine <1>: lid',
  ]);
  // The page's text may contain markup, so the name is escaped there, while the toast above has it
  // plain. The last entry comes from ext.message, which sends no toast.
  expect(shown.mock.calls.map(([{ contentI18nKey }]) => contentI18nKey)).toEqual([
    'lid',
    'Mine &#60;1&#62;: lid',
    'Mine &#60;1&#62;: lid',
    'Mine &#60;1&#62;: done',
  ]);
});

test('where another machine has the same name, alarms and warnings tell which one is meant', () => {
  // Adds a part of its own to the name, so the expectations show that both messages use the shown
  // name and not the bare "Tarvo".
  const tellApart = ({ name }: { name?: string }) => `${name} (0002)`;
  const ext = createFakeExt({ appContext: { instanceId: 'LR360:0001', tellApart } });
  ext.deviceInfo = { name: 'Tarvo' };
  Object.assign(ext.deviceErrorManager, { insertDeviceError() {} });
  const told = vi.spyOn(ext, 'emitExtMsg');
  ext.onReceiveError({ code: 'FLAME', important: true });
  warnOnAllScreens(ext, 'lid');
  expect(told.mock.calls).toMatchObject([
    ['ext:device:alarm', { deviceName: 'Tarvo (0002)' }],
    ['ext:native:toast', { text: 'Tarvo (0002): lid' }],
  ]);
});

// The line break in the third address is ignored when its scheme is judged, so the link is
// dropped. The fourth has no scheme, so it is kept, but escaped.
test.each([
  ['https://help.example/a?b=1', 'href="https://help.example/a?b=1"'],
  ['help.example/a', 'href="help.example/a"'],
  ['java\nscript:alert(1)', 'href=""'],
  ['"><script>', 'href="&#34;&#62;&#60;script&#62;"'],
  [undefined, 'href=""'],
])('the help link %s becomes %s', (url, link) => {
  // The template is filled in a single pass, so a placeholder inside a value stays plain text.
  const html = errorHelpHtml({ url, code: '<b>{content}', helpText: 'Help' });
  expect(html).toContain(link);
  expect(html).toContain('&#60;b&#62;{content}');
  // The link's text must disappear together with its address.
  expect(html.includes('Help')).toBe(link !== 'href=""');
});
