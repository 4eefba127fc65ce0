/*
 * Runs tables of inputs through the plain functions behind the sign-in form: text parsing, form
 * rules, the remembered account and the reading of failures. No component is mounted.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { parseClickableText } from './clickable-text';
import { signInRules, validateForm } from './form-rules';
import { readLoginFailure } from './login-errors';
import { readRememberedAccount } from './remembered-account';

afterEach(() => vi.unstubAllGlobals());

it.each([
  [
    'a [x] | [y] b',
    ['normal:a ', 'clickable:x', 'normal: ', 'separator', 'normal: ', 'clickable:y', 'normal: b'],
  ],
  ['a [x', ['normal:a ', 'normal:[x']],
  ['', []],
])('splits "%s"', (text, expected) => {
  // A separator has no text, so it is compared by its kind alone.
  expect(
    parseClickableText(text).map((part) => ('text' in part ? `${part.kind}:${part.text}` : part.kind)),
  ).toEqual(expected);
});

it.each([
  ['', 'secret1', ['required.account.empty']],
  ['me', '', ['required.password.empty', 'required.password.invalid']],
  ['me', '12345', ['required.password.invalid']],
  ['me', '1'.repeat(20), []],
  ['me', '1'.repeat(21), ['required.password.invalid']],
])('validates account "%s" with password "%s"', (account, password, messages) => {
  // An empty password breaks two rules, since its length of 0 is also below the minimum of 6. The
  // cases with 20 and 21 characters lie on both sides of the upper limit.
  expect(validateForm({ account, password }, signInRules).map(({ message }) => message)).toEqual(messages);
});

it.each([
  ['{"account":"me","checked":true}', { account: 'me', checked: true }],
  ['{"account":"m', { account: '', checked: false }],
  ['[1]', { account: '', checked: false }],
  ['{"account":{},"checked":"no"}', { account: '', checked: false }],
  [null, { account: '', checked: false }],
])('reads the remembered account %s', (stored, expected) => {
  // Reading needs only getItem. A null result stands for a key that was never stored.
  vi.stubGlobal('localStorage', { getItem: () => stored });
  expect(readRememberedAccount()).toEqual(expected);
});

describe('a failed sign-in', () => {
  // 77 is in neither the table nor the captcha list, and the Error has no code.
  it.each([
    [{ code: 10108 }, { captcha: true }],
    [{ code: 10110 }, { captcha: false, key: 'error_code.incorrect_password' }],
    [{ code: 77 }, { captcha: false, key: 'error_code.system' }],
    [new Error('x'), { captcha: false, key: 'error_code.system' }],
  ])('reads %o', (failure, expected) => {
    expect(readLoginFailure(failure)).toEqual(expected);
  });
});
