/*
 * Checks which text a user gets for failures of different shapes, with a translator that returns
 * nearly every key unchanged, so that the chosen key is visible.
 */
import { afterEach, expect, test } from 'vitest';
import { shownFailure } from './shown-failure';
import { translator } from './translate';

const { translate } = translator;
afterEach(() => Object.assign(translator, { translate }));

// The array has neither code nor message, so it gets the general text. COMMON_OPERATION_FAIL has
// the form of an app code, so its message is dropped.
test.each([
  ['no reply', { code: 'timeout', message: 'wsRequest timeout. param: {"url":"/config"}' }, 'No answer'],
  ['a refusal with a toast', { code: 'busy', toast: { text: 'It prints' } }, 'It prints'],
  ['a refusal of the cloud', ['check should update version code', 10500], 't7k_app.failed_please_try'],
  [
    'a refusal of the app',
    { code: 'COMMON_OPERATION_FAIL', message: 'operation failed' },
    't7k_app.failed_please_try',
  ],
  ['the machine’s own words', new Error('the drawer is out'), 'the drawer is out'],
  ['words that would be markup', { code: 5, message: '<img src=x>' }, '&#60;img src=x&#62;'],
])('a page says of %s what its user understands', (_, failure, text) => {
  translator.translate = (key) => (key === 'device.setting.req_timeout' ? 'No answer' : key);
  expect(shownFailure(failure)).toBe(text);
});
