/*
 * Runs check names against a small rule table, with a stub extension whose handlers note each
 * message in `told`.
 */
import { expect, test } from 'vitest';
import type { CheckRule } from './check-chain';
import { type CheckedExt, guardsOf, runDeviceChecks } from './guard';

const told: string[] = [];
const rule = (name: string, check: () => unknown): CheckRule => ({ check, handler: () => told.push(name) });
const rules = {
  pass: rule('pass', () => false),
  lid: rule('lid', async () => true),
  broken: rule('broken', () => {
    // Counts as a refusal in `runDeviceChecks`. No code is passed for it, so the answer is the key
    // `broken` itself.
    throw new Error('no answer');
  }),
};
const checker = { device: { rules, configs: {} }, data: { rules, configs: {} } };
const ext = { checker, log() {}, logInfo() {}, resolveCheckCode() {} } as unknown as CheckedExt;

test.each([
  [['pass'], true],
  [['pass', 'lid', 'broken'], 'LID_OPEN'],
  [['broken', 'lid'], 'broken'],
])(
  'the checks %j give %s, the code of the first that refuses, without a message to the user',
  async (keys, answer) => {
    expect(await runDeviceChecks(ext, keys, { lid: 'LID_OPEN' })).toBe(answer);
    expect(told).toEqual([]);
  },
);

test('an action without checks of its own does not run', async () => {
  const guard = guardsOf<string, string, string>().withDeviceChecks('cut');
  // With empty `configs` the lookup of the keys throws an error that has no `key`, so `run` passes
  // it on unchanged instead of turning it into a code.
  await expect(guard.run(ext, () => 'done')).rejects.toThrow('[deviceCheck]: cut not found');
});
