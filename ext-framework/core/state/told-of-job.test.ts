/*
 * Checks which record of a job `ToldOfJob` finds when machines of one model share a storage.
 */
import { expect, test } from 'vitest';
import { createFakeStorage } from '../../contract/fake-storage';
import { ToldOfJob } from './told-of-job';

test('notes on a job count for the machine that gets it, and for no other model', () => {
  const storage = createFakeStorage();
  const processing = { setIsRepeatProcess() {} };
  const toldTo = (instanceId: string, { phone = storage, againProcess = false } = {}) => {
    const [id] = instanceId.split(':');
    return new ToldOfJob<string>(
      { againProcess, id, instanceId, processing, storage: phone } as never,
      'types',
    );
  };
  const [first, second, other] = [toldTo('CM420:1'), toldTo('CM420:2'), toldTo('HN690:3')];
  second.set(['engraved']);
  second.noteSent();
  first.set(['cut']);
  // The app may have been restarted since.
  const later = toldTo('CM420:2', { phone: { ...storage } });
  // 'cut' has replaced 'engraved' under the model's key CM420, which is read first. HN690 finds
  // nothing under its own keys.
  expect([second, later, other].map((told) => told.get())).toEqual([['cut'], ['cut'], []]);
  // A repeated job reads the key CM420:2 first, where `noteSent` had copied 'engraved' before
  // 'cut' came.
  expect(toldTo('CM420:2', { againProcess: true }).get()).toEqual(['engraved']);
});
