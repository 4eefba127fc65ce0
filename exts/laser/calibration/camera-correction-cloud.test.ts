/*
 * Checks that the camera correction on the phone survives whatever its download and its sync run
 * into: stale caches, broken files, failing reads and writes, calls that overlap, and a silent
 * cloud. The phone's files are a Map from path to text, and fetch is replaced by a stub, so the
 * outcome is read from the Map or from the logged errors. Each test passes only the parts of the
 * device that it needs, and puts the replaced globals back at its end.
 */
import { expect, test, vi } from 'vitest';
import { downloadConsistencyFromCloud, syncConsistencyToCloud } from './camera-correction-cloud';

// The phases below share the same files and stubs, and each starts from what the one before has
// left, so their order matters.
test('a newer correction is not the older one that the web view has kept, and an empty one is none', async () => {
  // What the cloud holds at the moment. The stub reads it anew at each request, so assigning it is
  // like an upload by someone else.
  let stored = '{"shift":1}';
  let kept: string | undefined;
  // An iPhone may store an empty text when nobody has chosen an environment.
  vi.stubGlobal('localStorage', { getItem: () => '' });
  vi.stubGlobal('fetch', async (address: string, { cache }: RequestInit = {}) => {
    // An address without the production part falls through and gets the bare correction, not the
    // answer with a code and data.
    if (/\/production\/store\/.*\/query/.test(address)) {
      return Response.json({ code: 0, data: { calibrationFile: 'http://store/SN.json', fileHash: stored } });
    }
    if (cache === 'no-store') return new Response(stored);
    // Plays the cache of the web view: the first text is kept for good. Without "no-store", the
    // second download would get shift 1 again, although the cloud has shift 2.
    kept ??= stored;
    return new Response(kept);
  });
  const files = new Map<string, string>();
  const fileHelper = {
    exists: async (path: string) => files.has(path),
    readString: async (path: string) => files.get(path),
    read2JSON: async (path: string) => JSON.parse(files.get(path) ?? ''),
    writeData: async (path: string, data: string | Uint8Array<ArrayBuffer>) =>
      void files.set(path, await new Response(data).text()),
    // Answers true even if there was nothing to remove.
    removeSync: async (path: string) => files.delete(path) || true,
    async rename(from: string, to: string) {
      files.set(to, files.get(from)!);
      files.delete(from);
    },
  };
  const ext = {
    ...{ fileHelper, appDataPath: '/App', deviceInfo: { snCode: 'SN' }, logInfo() {}, logError() {} },
    snResourcePath: { consistencyJsonPath: 'correction.json', consistencyHashPath: 'hash.txt' },
  } as never;
  await downloadConsistencyFromCloud(ext);
  stored = '{"shift":2}';
  await downloadConsistencyFromCloud(ext);
  const correction = stored;
  // The loop assigns the outer variable, so the cloud really serves these texts. Both are valid
  // JSON without a correction, and shift 2 must outlast them.
  for (stored of ['null', '{}']) await downloadConsistencyFromCloud(ext);
  expect(files.get('/App/correction.json')).toBe(correction);

  // The phone has lost its power: half of the file is left, but its mark is complete.
  stored = correction;
  // The first mark equals the cloud's hash, the second doesn't. In both cases the broken file has
  // to be replaced, so a matching mark alone must not count as proof of a good file.
  for (const mark of [correction, 'local-1']) {
    files.set('hash.txt', mark).set('/App/correction.json', '{"shi');
    await downloadConsistencyFromCloud(ext);
    expect(files.get('/App/correction.json')).toBe(correction);
  }

  // The user has corrected the camera since. But the phone can't tell what the mark says, or whether it exists.
  stored = '{"shift":3}';
  const readString = () => Promise.reject(new Error('busy'));
  // Fails only for the mark; the question about the correction itself is still answered.
  const exists = async (path: string) => (path === 'hash.txt' ? readString() : files.has(path));
  // The changes add up: in the first round only reading the mark fails, in the second also the
  // question whether it exists.
  for (const silent of [{ readString }, { exists }]) {
    Object.assign(fileHelper, silent);
    await downloadConsistencyFromCloud(ext);
    expect(files.get('/App/correction.json')).toBe(correction);
  }

  // Half a result, which a full phone may leave, must not replace it either.
  Object.assign(fileHelper, { read2Buffer: async () => new TextEncoder().encode('{"shift":') });
  // The text breaks off after the colon, so it can't be parsed. The sync has to reject rather than
  // just log this, so that the caller learns of it.
  await expect(syncConsistencyToCloud(ext)).rejects.toThrow('write-json');
  expect(files.get('/App/correction.json')).toBe(correction);

  // Nor must a whole one that the phone only claims to have written.
  const read2Buffer = async () => new TextEncoder().encode('{"shift":4}');
  // This writeData reports success but leaves the Map as it was, so the answer of the write can't
  // reveal the loss.
  Object.assign(fileHelper, { read2Buffer, writeData: async () => true });
  await expect(syncConsistencyToCloud(ext)).rejects.toThrow('write-json');
  // The old correction must therefore not be given up before the new one is known to be on the
  // phone.
  expect(files.get('/App/correction.json')).toBe(correction);
  vi.unstubAllGlobals();
});

test('a correction that the user accepts while an older one is fetched stays, whichever moment it is', async () => {
  vi.stubGlobal('localStorage', { getItem: () => null });
  // Counts turns of the microtask queue instead of milliseconds, which lets the test choose the
  // moment of the overlap finely.
  const wait = async (ticks: number) => {
    for (let tick = 0; tick < ticks; tick++) await Promise.resolve();
  };
  vi.stubGlobal('fetch', async (address: string) => {
    if (!address.includes('/query')) return new Response('{"shift":1}');
    // Holds the question open for 50 turns, so for moments below 50 the user accepts his
    // correction before the cloud has answered.
    await wait(50);
    return Response.json({ code: 0, data: { calibrationFile: 'http://store/SN.json', fileHash: 'cloud' } });
  });
  // Tries the overlap turn by turn, each time with fresh files, since a race may show at a single
  // moment only.
  for (let moment = 0; moment < 100; moment++) {
    const files = new Map([['/App/accepted.json', '{"shift":2}']]);
    // Lets each file operation take a turn before it acts, so that the steps of both calls can
    // interleave.
    const soon = async <T>(act: () => T): Promise<T> => {
      await Promise.resolve();
      return act();
    };
    const fileHelper = {
      exists: (path: string) => soon(() => files.has(path)),
      readString: (path: string) => soon(() => files.get(path)),
      read2JSON: (path: string) => soon(() => JSON.parse(files.get(path)!)),
      read2Buffer: (path: string) => soon(() => new TextEncoder().encode(files.get(path))),
      writeData: (path: string, data: string | Uint8Array) =>
        soon(() => void files.set(path, typeof data === 'string' ? data : new TextDecoder().decode(data))),
      removeSync: (path: string) => soon(() => files.delete(path) || true),
      rename: (from: string, to: string) => soon(() => void files.set(to, files.get(from)!)),
    };
    const snResourcePath = {
      ...{ consistencyJsonPath: 'correction.json', consistencyHashPath: 'hash.txt' },
      consistencyTmpJsonPath: 'accepted.json',
    };
    const laser = { fileHelper, appDataPath: '/App', logInfo() {}, logError() {}, snResourcePath };
    const fetching = downloadConsistencyFromCloud({ ...laser, deviceInfo: { snCode: 'SN' } } as never);
    await wait(moment);
    await syncConsistencyToCloud({ ...laser, deviceInfo: {} } as never);
    // By now the cloud has this correction, too.
    files.set('hash.txt', 'newer');
    // The download has to be over before the check, as its last writes are the ones that could
    // bring shift 1 back.
    await fetching;
    // The moment stands on both sides only so that a failure shows at which turn it happened.
    expect([moment, files.get('/App/correction.json')]).toEqual([moment, '{"shift":2}']);
  }
  vi.unstubAllGlobals();
});

test('the slow upload of a correction does not cost the user the next one, which waits to be accepted', async () => {
  vi.stubGlobal('localStorage', { getItem: () => null });
  // Does nothing until fetch has been called; from then on it fails the pending request.
  let fail = (_: Error) => {};
  const fetch = vi.fn(
    () =>
      new Promise((_, reject) => {
        fail = reject;
      }),
  );
  vi.stubGlobal('fetch', fetch);
  const next = '{"shift":2}';
  const files = new Map([['/App/result.json', '{"shift":1}']]);
  const fileHelper = {
    exists: async (path: string) => files.has(path),
    read2JSON: async (path: string) => JSON.parse(files.get(path)!),
    read2Buffer: async (path: string) => new TextEncoder().encode(files.get(path)),
    writeData: async (path: string, data: string | Uint8Array<ArrayBuffer>) =>
      void files.set(path, await new Response(data).text()),
    removeSync: async (path: string) => files.delete(path) || true,
    rename: async (from: string, to: string) => void files.set(to, files.get(from)!),
  };
  const logError = vi.fn();
  const synced = syncConsistencyToCloud({
    ...{ fileHelper, appDataPath: '/App', deviceInfo: { snCode: 'SN' }, logInfo() {}, logError },
    appContext: { utils: { getVYXStorage: () => 'http://store' } },
    snResourcePath: {
      ...{ consistencyJsonPath: 'correction.json', consistencyHashPath: 'hash.txt' },
      consistencyTmpJsonPath: 'result.json',
    },
  } as never);
  // Without this wait, fail could still be the empty function, and the upload would then stay
  // pending forever.
  await vi.waitFor(() => expect(fetch).toHaveBeenCalled());
  // The next result arrives under the same path while the upload of the first is still under way.
  files.set('/App/result.json', next);
  fail(new Error('timeout'));
  // Resolves although the upload has failed: the error is only logged, once.
  await synced;
  expect(logError).toHaveBeenCalledOnce();
  // Removing the accepted file after the upload instead of before it would delete this next
  // result.
  expect(files.get('/App/result.json')).toBe(next);
  vi.unstubAllGlobals();
});

test('a cloud that never answers is given up, at the question as at the file', async () => {
  vi.stubGlobal('localStorage', { getItem: () => null });
  // Hands out a signal that has already expired, so the test needn't wait for a real time limit.
  vi.spyOn(AbortSignal, 'timeout').mockReturnValue(AbortSignal.abort());
  const logError = vi.fn();
  const fileHelper = { exists: async () => false };
  const snResourcePath = { consistencyJsonPath: 'correction.json', consistencyHashPath: 'hash.txt' };
  const ext = { fileHelper, snResourcePath, appDataPath: '/App', deviceInfo: { snCode: 'SN' }, logError };
  // In the first round the question gets no answer. In the second it does, and the file stays
  // silent.
  for (const silent of ['/query', '/SN.json']) {
    // The silent request only rejects if it was given the expired signal. A request without one
    // would hang, and the test with it.
    vi.stubGlobal('fetch', (address: string, { signal }: RequestInit) =>
      address.includes(silent)
        ? new Promise((_, reject) => signal?.aborted && reject(signal.reason))
        : Response.json({ code: 0, data: { calibrationFile: 'http://store/SN.json' } }),
    );
    await downloadConsistencyFromCloud(ext as never);
  }
  // One error for each round; the downloads themselves resolve.
  expect(logError).toHaveBeenCalledTimes(2);
  // Brings back the real AbortSignal.timeout, which unstubbing the globals would not do.
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});
