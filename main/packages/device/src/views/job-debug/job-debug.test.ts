/*
 * Pins the text and record helpers of the job debugging view with plain objects, so no device or
 * mounted component is needed. The cases compare exact text, which means that a changed label,
 * bracket or separator fails here.
 */
import { expect, test } from 'vitest';
import { borderTxt, gcodeTxt } from './debug-programs';
import { deviceLines } from './device-lines';
import { durationText, historyEntry } from './job-history';
import type { JobSnapshot } from './job-watch';
import { newStartForm, startRecord } from './uv-start';

test('the programs are whole', () => {
  // Splitting gives one part more than there are line breaks, so subtracting 1 counts the breaks
  // themselves.
  const linesOf = (program: string) => program.split('\n').length - 1;
  // Length and line count together reveal a program text that was cut, reformatted or given other
  // line ends.
  expect([gcodeTxt.length, linesOf(gcodeTxt)]).toEqual([26_700, 2147]);
  expect([borderTxt.length, linesOf(borderTxt)]).toEqual([356, 38]);
});

test.each([
  [3_725_000, '01:02:05'],
  [59_000, '00:59'],
  [-1, '00:00'],
])('%i ms is %s', (ms, text) => expect(durationText(ms)).toBe(text));

test('the history notes watched fields only', () => {
  const state = { stage: 'IDLE', uploadProgress: 0 } as JobSnapshot;
  expect(historyEntry(state, undefined, '')?.changedFields).toEqual(['(初始)']);
  // The default watched fields don't include the progress, so going from 0 to 50 makes no entry.
  expect(historyEntry({ ...state, uploadProgress: 50 }, state, '')).toBeUndefined();
  expect(historyEntry({ ...state, lastError: 'x' }, state, '')?.changedFields).toEqual(['lastError']);
});

test.each([
  ['前补光:', { fillLightBrightness: 35 }, '35（单灯）'],
  ['风机 :', { FAN_INFO_KEY: { name: '' } }, 'FAN_INFO_KEY（未连接）'],
  ['净化器 :', { PURIFIER_INFO_KEY: { name: 'P', connectedStatus: 'fail' } }, 'P（fail）'],
  [
    '滤芯寿命 :',
    { PURIFIER_INFO_KEY: { cartridgeLifeList: [1, 2, 3, 4, undefined, 6] } },
    '前置:1% / 中效:2% / 活性炭:3% / 碳布:4% / 高效:- / #5:6%',
  ],
])('%s of %o is %s', (label, info, text) => {
  expect(Object.fromEntries(deviceLines(info))[label]).toBe(text);
});

test('a start leaves out what is empty, but no 0', () => {
  const form = { ...newStartForm(), printNum: '' };
  const record = startRecord(form, { type: 'RIP_PROCESSING', needRip: true });
  // Comparing the JSON text also pins the key order: the form's fields come first, then the
  // options. printNum is missing because it was emptied, while estimateTime stays although it is
  // 0.
  expect(JSON.stringify(record)).toBe(
    '{"name":"kws","totalPrintPass":10,"estimateTime":0,"processingMode":"UV_PRINT","type":"RIP_PROCESSING","needRip":true}',
  );
});
