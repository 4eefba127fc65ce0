/*
 * Takes the clipboard away, so that `copyText` falls back to the copy command and has to pass on
 * its answer.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { copyText } from './copy-text';

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test.each([true, false])('without a clipboard the copy command decides: %s', async (isCopied) => {
  vi.stubGlobal('navigator', {});
  const selected: string[] = [];
  // Reads the field during the command, as it is gone before `copyText` answers.
  vi.spyOn(document, 'execCommand').mockImplementation(() => {
    selected.push((document.activeElement as HTMLTextAreaElement).value);
    return isCopied;
  });
  const outcome = await copyText('{"a": 1}');
  expect([outcome, selected, document.querySelector('textarea')]).toEqual([isCopied, ['{"a": 1}'], null]);
});
