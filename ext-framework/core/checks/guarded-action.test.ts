/*
 * Exercises three ways of putting checks before an action: one throws on a refusal, the soft one
 * answers it, and the last answers with a pair. Most tests share a table of stub rules that covers
 * the ways a check can end, while the test of the order builds its own chain from promises that it
 * settles by hand. `outcomeOf` turns a rejection into a value, so that success and failure can be
 * compared alike.
 */
import { expect, test, vi } from 'vitest';
import type { DeviceExtBase } from '../base/device-ext-base';
import type { CheckGuard, CheckRule } from './check-chain';
import { checkBeforeAction, checkBeforeActionSoft, createCheckWithExecute } from './guarded-action';

const ext = { log() {}, logInfo() {} } as unknown as DeviceExtBase;

const refuse = (text?: string): CheckRule => ({ check: () => true, handler: () => text });
/**
 * Just `true` refuses, so `truthy` passes with 'yes', and so does a key without a rule. The
 * handler's text becomes the message, trimmed; a blank one gives way to a text made from the key.
 */
const rules: Record<string, CheckRule> = {
  pass: { check: async () => false },
  truthy: { check: () => 'yes' },
  lid: refuse(' Close the lid '),
  blank: refuse('  '),
  silent: { ...refuse('Told already'), noNeedNativeToast: true },
  broken: {
    // The throw gives code -2 without a key, and the refusing `lid` after it is not reported.
    check() {
      throw new Error('no answer');
    },
  },
};

type Outcome = { result?: unknown; failure?: unknown };
const outcomeOf = (call: Promise<unknown>): Promise<Outcome> =>
  call.then(
    (result) => ({ result }),
    (failure) => ({ failure }),
  );

test.each<[string[], Outcome]>([
  [['pass', 'truthy', 'unknown'], { result: 'done 1' }],
  [['pass', 'lid', 'broken'], { failure: { code: -1, key: 'lid', message: 'Close the lid' } }],
  [['blank', 'lid'], { failure: { code: -1, key: 'blank', message: 'blank检测失败' } }],
  [['silent'], { failure: { code: -1, key: 'silent', message: '' } }],
  [['broken', 'lid'], { failure: { code: -2, message: '检测异常' } }],
])('an action after the checks %j ends with %j', async (keys, outcome) => {
  const action = vi.fn((x: number) => `done ${x}`);
  expect(await outcomeOf(checkBeforeAction(ext, { keys, rules }, action, 1))).toEqual(outcome);
  expect(action).toHaveBeenCalledTimes(outcome.result ? 1 : 0);
});

test('independent checks run side by side, and the first one in their order refuses', async () => {
  const asked: string[] = [];
  const answers: ((isRefused: boolean) => void)[] = [];
  const question = (name: string, isIndependent = true): CheckRule => ({
    isIndependent,
    check: () =>
      new Promise((resolve) => {
        asked.push(name);
        answers.push(resolve);
      }),
  });
  const chain = {
    link: question('link', false),
    lid: question('lid'),
    plate: question('plate'),
    head: question('head', false),
  };
  const outcome = outcomeOf(checkBeforeAction(ext, { keys: Object.keys(chain), rules: chain }));
  // `link` is not independent, so nothing else may be asked until it has answered.
  await vi.waitFor(() => expect(asked).toEqual(['link']));
  answers[0]!(false);
  await vi.waitFor(() => expect(asked).toEqual(['link', 'lid', 'plate']));
  // `plate` refuses first in time, yet `lid` stands before it in the chain, so `lid` must be the
  // key reported.
  answers[2]!(true);
  answers[1]!(true);
  expect(await outcome).toMatchObject({ failure: { key: 'lid' } });
  expect(asked).not.toContain('head');
});

test('a refused check is reported by the soft form and by the form that answers with a pair', async () => {
  const action = async (x: number) => `done ${x}`;
  const ran: unknown[] = [];
  const soft = (keys: string[]) =>
    checkBeforeActionSoft(
      ext,
      { keys, rules },
      action,
      async (run) => ran.push(await run()),
      (key) => ran.push(key),
      1,
    );
  expect(await soft(['pass'])).toBeUndefined();
  expect(await soft(['silent'])).toEqual({ code: -1, key: 'silent', message: '', noNeedNativeToast: true });
  expect(ran).toEqual(['done 1', 'silent']);
  // The soft form catches nothing, so the error of the chain itself comes out, whereas the pair
  // form below wraps it in its own.
  await expect(soft(['broken'])).rejects.toThrow('check failed');

  const pair = (keys: string[]) => createCheckWithExecute(ext, { keys, rules }, action, 1);
  expect(await pair(['pass'])).toEqual(['', 'done 1']);
  expect(await pair(['lid'])).toEqual([false, 'lid']);
  await expect(pair(['broken'])).rejects.toThrow('createCheckWithCallback error');
});

test('an override of a check counts only for its own call', async () => {
  const guard: CheckGuard = { keys: ['lid'], rules };
  const quiet = { ...guard, overrides: { lid: { noNeedNativeToast: true } } };
  const run = (by: CheckGuard) => outcomeOf(checkBeforeAction(ext, by, () => 'done'));
  expect(await run(quiet)).toMatchObject({ failure: { message: '' } });
  // Uses the same `rules` after the quiet run. If merging wrote the override into the shared rule,
  // this message would be empty too.
  expect(await run(guard)).toMatchObject({ failure: { message: 'Close the lid' } });
});

test('the second callback runs before the action, whose own failure is passed on unchanged', async () => {
  const steps: string[] = [];
  const lost = new Error('lost');
  const upload = async (..._callbacks: (() => void)[]) => {
    steps.push('upload');
    throw lost;
  };
  const call = checkBeforeAction(
    ext,
    { keys: ['pass'], rules },
    upload,
    () => steps.push('first'),
    () => steps.push('second'),
  );
  await expect(call).rejects.toBe(lost);
  // `first` is missing because the guard calls just the second argument, and `upload` ignores the
  // callbacks it is given.
  expect(steps).toEqual(['second', 'upload']);
});
