/*
 * Runs the bridge checks against a fake dispatch function and compares the collected log lines,
 * then does the same for the settings lines by label. No bridge or machine is involved.
 */
import { expect, test, vi } from 'vitest';
import { checkBridgeRoutes, checkZodValidation, errorSummary } from './sablo-checks';
import { sabloLines } from './sablo-lines';

test('the checks tell what the surface answers, and go on after a fault', async () => {
  const log = vi.fn();
  await checkBridgeRoutes(log, (url) => {
    // A plain object instead of an Error, with the code nested in data and the text in msg, so the
    // summary has to use its fallbacks.
    if (url === 'lr310/setBeepEnable') throw { data: { code: 7 }, msg: 'gone' };
    return JSON.stringify({ code: url === 'lr310/setGapCheck' ? 'ROUTE_NOT_FOUND' : 'NO_ACTIVE_DEVICE' });
  });
  const lines = log.mock.calls.flat();
  // One heading and six endpoints. The endpoint that throws is at index 4, and the two after it
  // are still checked.
  expect(lines).toHaveLength(7);
  expect(lines[1]).toBe('  ✓ lr310/refreshConfigs → NO_ACTIVE_DEVICE');
  expect(lines[4]).toBe('  ✗ lr310/setBeepEnable 抛异常（未注册？） → code=7 msg=gone');
  expect(lines[6]).toBe('  ✗ lr310/setGapCheck → ROUTE_NOT_FOUND');

  log.mockClear();
  // This answer is an object, not JSON text, and so covers the other way of reading one.
  await checkZodValidation(log, () => ({
    code: 'INVALID_PAYLOAD',
    details: { issues: [{ message: 'no' }] },
  }));
  expect(log.mock.calls.flat().slice(1)).toEqual(
    ['value 传字符串', 'value 缺失', 'value 传数字'].map((name) => `  ✓ ${name} 已拦下 → no`),
  );
  expect(errorSummary(new Error('late'))).toBe('late');
});

test('a setting that was not read does not count as off', () => {
  // gapCheck is missing and must show as unread. The preheat setting is missing too, but there the
  // lack of infrared decides.
  const lines = Object.fromEntries(sabloLines({ workingMode: 'HANDLE', flameAlarm: false }, false));
  expect(lines['移动即停 workingMode:']).toBe('关（HANDLE）');
  expect(lines['火焰报警 flameAlarm:']).toBe('关');
  expect(lines['开盖时停止 gapCheck:']).toBe('-（读不到）');
  expect(lines['红外预热 enablePreheat:']).toBe('不适用（单蓝光机型）');
});
