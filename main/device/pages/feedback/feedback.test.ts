/*
 * Covers the parts of a report that need no page: sorting files by extension, the order and state
 * of the media list, the conditions for sending, and the polling for files from another phone. The
 * first three are plain functions checked by their results. The polling runs on fake timers
 * against a queue of prepared answers, and the test compares what was asked and which callbacks
 * ran.
 */
import { expect, test, vi } from 'vitest';
import { fileTypeMap, limitOf } from './media-files';
import {
  addMedia,
  changeMedia,
  type MediaItem,
  pickedItem,
  progressed,
  scannedItem,
  stored,
} from './media-list';
import { canSubmit, FeedbackConnect, FeedbackCustom } from './report-forms';
import { followScanUpload, type ScanUploadAnswer } from './scan-upload';

test.each([
  ['IMG_1.JPG', 'image/jpeg', 10_485_760],
  ['clip.MOV', 'video/quicktime', 104_857_600],
  ['notes.txt', 'application/octet-stream', undefined],
  ['constructor', 'application/octet-stream', undefined],
])('%s is a file of the type %s with its limit', (name, type, bytes) => {
  // The folder is added because fileTypeMap takes a whole path, while limitOf gets the bare name.
  // A name without a dot has the empty extension, which neither table holds, so it ends as the
  // unknown type without a limit.
  expect(fileTypeMap(`/pictures/${name}`)).toBe(type);
  expect(limitOf(name)?.bytes).toBe(bytes);
});

test('photos stand before videos, and a late progress does not undo what is stored', () => {
  let list: MediaItem[] = [];
  for (const name of ['a.mp4', 'b.png', 'c.mp4', 'd.png'])
    list = addMedia(list, pickedItem(name, name, name));
  // The address ends in mp4 only within its query. The query is cut off before the extension is
  // read, so this counts as a photo and lands behind d.png, before a.mp4.
  list = addMedia(list, scannedItem('e', 'https://store/e.png?sign=a.mp4'));
  expect(list.map(({ uuid }) => uuid)).toEqual(['b.png', 'd.png', 'e', 'a.mp4', 'c.mp4']);
  list = changeMedia(list, 'b.png', stored('https://store/b'));
  // b.png is already done, so the 80 is ignored and its message stays at 100%. d.png is still
  // uploading and takes the same 80.
  list = changeMedia(list, 'b.png', progressed(80));
  list = changeMedia(list, 'd.png', progressed(80));
  expect(list.map(({ status, message }) => [status, message]).slice(0, 2)).toEqual([
    ['done', '100%'],
    ['uploading', '80%'],
  ]);
});

const stores = { hasMedia: false, isMediaStored: false, isMachineLogStored: true };
const nothing = { otherIssue: '', description: '', contact: '' };
// A form without issues needs media or some text that is not blank, and a form with issues needs
// the issue and the stored log. Issue 7 is the last of the seven in FeedbackConnect, so it counts
// only with the user's own words, and two blanks are trimmed to nothing. Media that are not stored
// yet block both kinds.
test.each([
  ['an empty free report', FeedbackCustom, nothing, stores, false],
  ['a free report of blanks', FeedbackCustom, { ...nothing, description: ' ', contact: '\n' }, stores, false],
  ['one with a contact', FeedbackCustom, { ...nothing, contact: 'me' }, stores, true],
  ['one with photos', FeedbackCustom, nothing, { ...stores, hasMedia: true, isMediaStored: true }, true],
  [
    'one whose photo is on its way',
    FeedbackCustom,
    { ...nothing, contact: 'me' },
    { ...stores, hasMedia: true },
    false,
  ],
  ['a failure with its issue', FeedbackConnect, { ...nothing, issue: 2 }, stores, true],
  [
    'one with blanks for an issue',
    FeedbackConnect,
    { ...nothing, issue: 7, otherIssue: '  ' },
    stores,
    false,
  ],
  [
    'one without the log of the machine',
    FeedbackConnect,
    { ...nothing, issue: 2 },
    { ...stores, isMachineLogStored: false },
    false,
  ],
])('%s can be sent: %#', (_, form, entries, readiness, expected) => {
  expect(canSubmit(form, entries, readiness)).toBe(expected);
});

test('another phone begins one upload and brings its files once, however slow the answers are', async () => {
  vi.useFakeTimers();
  // An undefined entry stands for a request that fails. The pending answer resets the count after
  // the first failure, so the silence is reported only after the next three, of which the code
  // 10001 is the last.
  const answers: (ScanUploadAnswer | undefined)[] = [
    { code: 0, data: { uuid: 'u1', status: 'new' } },
    undefined,
    { code: 0, data: { uuid: 'u1', status: 'pending' } },
    undefined,
    undefined,
    { code: 10001 },
    { code: 0, data: { uuid: 'u1', status: 'done', medias: ['x'] } },
  ];
  const asked: (string | undefined)[] = [];
  const events: unknown[] = [];
  followScanUpload({
    limitCount: 3,
    query: (uuid) => {
      asked.push(uuid);
      const answer = answers.shift();
      // Each answer takes 2.5 seconds, longer than the polling interval of one second. Requests
      // started on a fixed beat would overlap here and ask several times without a uuid.
      return new Promise((resolve, reject) =>
        setTimeout(() => (answer ? resolve(answer) : reject(new Error('offline'))), 2500),
      );
    },
    addressOf: (uuid, limit) => `${uuid}/${limit}`,
    onAddress: (address) => events.push(address),
    onPending: () => events.push('pending'),
    onDone: (medias) => events.push(medias),
    onSilence: () => events.push('silence'),
  });
  await vi.advanceTimersByTimeAsync(60_000);
  vi.useRealTimers();
  // Only the first request goes without a uuid. Seven rounds of 3.5 seconds end after 24.5
  // seconds, so the rest of the minute shows that nothing is asked after done.
  expect(asked).toEqual([undefined, 'u1', 'u1', 'u1', 'u1', 'u1', 'u1']);
  expect(events).toEqual(['u1/3', 'pending', 'silence', ['x']]);
});
