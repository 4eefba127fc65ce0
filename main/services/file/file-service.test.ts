/*
 * Checks the file service from both of its ends: what it asks of the phone, and what it tells its
 * callers. `connect` builds a service on a hub whose requests are recorded and answered from a
 * table, and its `push` plays the phone's events. Reads and writes of contents go through `fetch`,
 * which the tests replace. The hooks set the app data folder, silence the console and undo stubs
 * and spies, while tests with fake timers restore the real ones themselves. The cases run from
 * single requests over queued saves and deletions to transfers that are followed by events.
 */
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { sleepPhone } from '@/common/fake-sleep';
import { sleep, withTimeout } from '@/common/timing';
import { MiddleCenter, NO_ANSWER } from '../../bridge/hub';
import { VyxFileHelper } from './file-service';

/**
 * Maps the name of a request to its answer. A value may also be a promise, which some upload tests
 * use for an answer that fails or never comes.
 */
type Answers = Record<string, unknown>;

/** A file service whose requests are answered from a table. By default the answer is true. */
function connect(answers: Answers = {}) {
  const hub = new MiddleCenter();
  const requests: [method: string, ...params: unknown[]][] = [];
  hub.delegate = {
    request({ id, method, params }) {
      // Flattens the request to its method followed by its parameters, so that an expected request
      // can be written as one plain array.
      requests.push([method, ...Object.values(params as unknown[])]);
      // The answer comes in a microtask, after the request call has returned, as a real phone
      // can't answer within the call. The `in` check lets a table answer with undefined or null:
      // `{ createZipFile: undefined }` answers undefined, not the default true.
      queueMicrotask(() => hub.onResponse({ id, code: 0, data: method in answers ? answers[method] : true }));
    },
  };
  const files = new VyxFileHelper(hub);
  // The event carries no request id, only a name and data. The service itself must work out which
  // transfer it belongs to.
  const push = (eventName: string, data: unknown) => hub.processEvent({ service: 'xfile', eventName, data });
  return { files, requests, push };
}

/**
 * What one write sent. Except for the body, the values come from the query of the address, so
 * `isAppend` is the text "true" or "false".
 */
interface Post {
  type: string;
  path: string;
  isAppend: string;
  body: unknown;
}

/** Answers the page's writes and records them. */
function serveWrites(answer: (post: Post) => object): Post[] {
  const posts: Post[] = [];
  vi.stubGlobal('fetch', async (address: string, { body }: RequestInit) => {
    // Parsing the address decodes it again. A path with "+" or "#" is therefore recorded correctly
    // only if the service encoded it.
    const query = Object.fromEntries(new URL(address).searchParams);
    posts.push({ ...query, body } as unknown as Post);
    // The write was recorded just before, so the last entry is the one being answered, even if
    // several writes overlap.
    return Response.json(answer(posts.at(-1)!));
  });
  return posts;
}

/**
 * Returns the requested address behind the text, so that one comparison checks both the contents
 * and where they were read from.
 */
const serveFile = (text: string, status = 200) =>
  vi.stubGlobal('fetch', async (address: string) => new Response(`${text}@${address}`, { status }));

beforeEach(() => {
  // The expected paths below begin with this folder. A test that needs it to be unknown replaces
  // the stub with undefined.
  vi.stubGlobal('appDataPath', '/data/app');
  // The spies keep the output quiet and also record the calls, so that a test can check which
  // error was logged.
  for (const level of ['log', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

// Each row runs one call and names the single request that it must cause. The rows differ in how
// they join paths: `writeGCode` keeps the leading "/" and sends "/data/app//a", while `getImgSize`
// drops it and sends "/data/app/a.png".
test.each<[string, (files: VyxFileHelper) => unknown, unknown[]]>([
  ['a relative path', (it) => it.exists('a.txt'), ['exists', '/data/app/a.txt']],
  ['a full path', (it) => it.exists('/data/app/a.txt'), ['exists', '/data/app/a.txt']],
  ['a path as it is', (it) => it.isExists('a.txt'), ['exists', 'a.txt']],
  ['home without separator', (it) => it.writeGCode('/a', 'G0'), ['writeGCode', '/data/app//a', 'G0', false]],
  ['one separator', (it) => it.getImgSize('/a.png'), ['getImagePixelSize', '/data/app/a.png']],
  ['a fixed path', (it) => it.delete('a'), ['delete', '/data/app/a']],
  ['sizes', (it) => it.getFileSize('a'), ['getFilesSize', ['/data/app/a']]],
  ['copy', (it) => it.copy('a', 'b'), ['copy', 'a', 'b', true]],
  [
    'tar',
    (it) => it.createTarFile(['x', 'y'], 'task', '/a.tar'),
    ['createTarFile', ['/data/app/task/x', '/data/app/task/y'], '/data/app/a.tar'],
  ],
])('sends %s in the form that the phone expects', async (_name, run, request) => {
  const { files, requests } = connect();
  await run(files);
  // Comparing the whole list also proves that no second request was sent.
  expect(requests).toEqual([request]);
});

// The first column is both the title and the request that is answered with false. `writeData` with
// the mode "copy" reaches `copyFile`, with "a" as the target and "b" as the source.
test.each<[string, (files: VyxFileHelper) => unknown]>([
  ['copy', (it) => it.copy('a', 'b')],
  ['copyFile', (it) => it.writeData('a', 'b', 'copy')],
  ['writeGCode', (it) => it.writeGCode('a', 'G0')],
  ['saveImage', (it) => it.saveImageWithFullPath('/bed.jpg', 'data:')],
  ['resizeAndSaveImage', (it) => it.resizeAndSaveImage('/bed.jpg', '/bed.jpg')],
  ['unzipGzToDir', (it) => it.unzipGzToDir('/photos.zip', '/photos')],
])('a %s that the phone answers with false has failed', async (method, run) => {
  const { files } = connect({ [method]: false });
  await expect(run(files)).rejects.toThrow('not written');
});

// Combines two forms of refusal, a rejected request and the answer false, with what the phone then
// says about the path. With null it says nothing, which must count as if the path were still
// there.
test.each([
  { isThere: false, refuse: () => Promise.reject(new Error('not removed')) },
  { isThere: true, refuse: () => Promise.reject(new Error('not removed')) },
  { isThere: false, refuse: async () => false },
  { isThere: true, refuse: async () => false },
  { isThere: null, refuse: async () => false },
])('a removal that the phone refuses, of a path that exists: $isThere', async ({ isThere, refuse }) => {
  const { files } = connect({ exists: isThere });
  // The real method is bound before the spy replaces it. The mock calls it for other requests, and
  // would call itself without end if it looked the method up again.
  const request = files.request.bind(files);
  vi.spyOn(files, 'request').mockImplementation((method, ...rest) =>
    ['removeSync', 'delete'].includes(method) ? refuse() : request(method, ...rest),
  );
  // Before the first save of a document, or the first job on a phone, there is nothing to remove.
  for (const run of [() => files.replaceJSON('sets.json', []), () => files.emptyAppDirSync('task')]) {
    // `replaceJSON` removes with `removeSync` and `emptyAppDirSync` with `delete`, so both
    // requests go through the same rule: a refusal is forgiven only if the path is known to be
    // absent.
    if (isThere === false) await run();
    else await expect(run()).rejects.toThrow('not removed');
  }
});

// The phone answers the question for the picture's path with an empty one. The deletion must then
// count as done without a removal being sent.
test('an empty path never deletes the whole folder of the app', async () => {
  const { files, requests } = connect({ getMultiCanvasShotImgPath: '' });
  expect(await files.deleteMultiCanvasShotImg('project', 'canvas')).toBe(true);
  // Both forms mean the app folder: the empty path directly or after the folder is added, the
  // other once its last "/" is cut.
  for (const path of ['', '/data/app/']) {
    await expect(files.delete(path)).rejects.toThrow();
    await expect(files.removeSync(path)).rejects.toThrow();
  }
  await expect(files.removeFileSync('')).rejects.toThrow();
  // The one request is the question for the path. The refused removals threw before anything
  // reached the phone.
  expect(requests).toEqual([['getMultiCanvasShotImgPath', 'project', 'canvas']]);
});

test('keeps the home path that the phone answers, whatever it ends with', async () => {
  // Without a known folder `homePath` is empty, which is what makes `getAPPHomePath` ask the
  // phone.
  vi.stubGlobal('appDataPath', undefined);
  const { files } = connect({ getAppPath: '/data/app/' });
  expect(await files.getAPPHomePath()).toBe('/data/app/');
  expect([files.homePath, files.appDataDir]).toEqual(['/data/app/', '/data/app']);
});

test('an archive counts as packed unless the phone denies it, as some phones answer without data', async () => {
  for (const answer of [undefined, null, '', true, false, 0]) {
    const { files } = connect({ createZipFile: answer });
    // Only false and 0 are a denial. For undefined, null and "", `zipDir` must return something
    // true, and after a denial it returns undefined.
    const isDenied = answer === false || answer === 0;
    expect(Boolean(await files.zipDir('task', 'a.zip')), String(answer)).toBe(!isDenied);
  }
});

test('a short text is read as the path of a program, a longer one is the program itself', async () => {
  serveFile('program');
  const { files } = connect();
  // Exactly 100 characters are still a path, and 101 are a program. The second call returns its
  // argument, without the address that a read would have added.
  const path = 'p'.repeat(100);
  expect(await files.readGcode(path)).toBe(`program@vyxfetch://vyxfile/data/app/${path}`);
  expect(await files.readGcode(`${path}p`)).toBe(`${path}p`);
});

// The error page has a text of its own, which would be taken for the contents of the file if the
// status were not checked.
test('fails to read an error page', async () => {
  serveFile('<h1>not found</h1>', 404);
  const { files } = connect();
  await expect(files.read2Str('/data/app/gcode.txt')).rejects.toThrow('read file error');
});

test('reads a file whatever signs are in its name', async () => {
  serveFile('text');
  const { files } = connect();
  // "%", "#" and "?" have to be escaped. Otherwise "#" would cut off the rest of the name as a
  // fragment, and "?" would begin a query.
  const address = 'vyxfetch://vyxfile/a/50%25 %23 1%3F.txt';
  expect(await files.read2Str('/a/50% # 1?.txt')).toBe(`text@${address}`);
});

/** The old file stays until the new one is written. */
const REPLACED = ['exists', 'writeJSON', 'read2String', 'removeSync', 'rename'];

// Each row lists the requests that one read and one write of the same file cause, in order. What
// matters is how far the list gets: `rename` in the last place puts the new file where the old one
// was, and when the written text reads back as empty or null, no `rename` follows.
test.each([
  { file: 'missing', answers: { exists: false }, requests: [...Array(3).fill('exists'), ...REPLACED] },
  { file: 'sound', text: '{"a":1}', requests: ['exists', ...REPLACED] },
  {
    file: 'sound (the full phone calls an empty one written)',
    text: '{"a":1}',
    answers: { read2String: '' },
    requests: ['exists', 'exists', 'writeJSON', 'read2String', 'removeSync'],
  },
  {
    file: 'sound (the full phone calls a missing one written)',
    text: '{"a":1}',
    answers: { read2String: null },
    requests: ['exists', 'exists', 'writeJSON', 'read2String', 'removeSync'],
  },
  { file: 'damaged', text: '{"a":', requests: ['exists', 'rename', ...REPLACED] },
  { file: 'unreadable', text: '{"a":1}', status: 500, requests: ['exists', 'exists'] },
  { file: 'silently kept', answers: { exists: null }, requests: Array(4).fill('exists') },
])('a $file file of saved sets is never lost', async ({ answers, text = '', status = 200, requests }) => {
  vi.stubGlobal('fetch', async () => new Response(text, { status }));
  const { files, requests: sent } = connect(answers);
  // Only a complete text that was served without an error may be returned. In the other rows the
  // caller gets an empty record.
  const isSound = text.endsWith('}') && status === 200;
  expect(await files.readProcessParam('sets.json')).toEqual(isSound ? { a: 1 } : {});
  // `writeProcessParam` logs a failure and doesn't reject, so the requests below are the only sign
  // of it. In the unreadable row the two `exists` come from the two tries to read, and the write
  // is refused before it asks for anything.
  await files.writeProcessParam([], 'sets.json');
  expect(sent.map(([method]) => method)).toEqual(requests);
});

test('the saved sets can be read while new ones replace them, and others can be saved', async () => {
  // The first read meets the moment in which the file is missing, the second one finds it. `shift`
  // hands out each response once.
  const answers = [new Response('', { status: 404 }), Response.json([{ id: 1 }])];
  vi.stubGlobal('fetch', async () => answers.shift());
  const { files } = connect();
  expect(await files.readProcessParam('sets.json')).toEqual([{ id: 1 }]);
  // Must not reject. The second try succeeded, so the file doesn't count as unread, and saving it
  // is allowed.
  await files.replaceJSON('sets.json', []);
});

test('writes Base64 as bytes and warns of options that it does not know', async () => {
  const posts = serveWrites(() => ({ result: true }));
  const { files } = connect();
  // The relative path gets the folder, and the text arrives as the two bytes 104 and 105.
  await files.write('a.bin', 'aGk=', 'base64');
  // The path begins with "/", so no folder is added. The unknown encoding causes a logged error,
  // but the text is still sent unchanged.
  await files.write('/a+b#c.txt', 'hi', 'ascii');
  expect(posts).toEqual([
    { type: 'fullpath', path: '/data/app/a.bin', isAppend: 'false', body: new Uint8Array([104, 105]) },
    { type: 'fullpath', path: '/a+b#c.txt', isAppend: 'false', body: 'hi' },
  ]);
  expect(console.error).toHaveBeenCalledWith(expect.anything(), expect.stringContaining('unsupport opts'));
});

// Goes through two kinds of failure: an error status whose message must reach the caller, and a
// normal response that says `result: false`.
test('fails a write that the phone did not make, and sends a blob once more as an image', async () => {
  const { files, requests } = connect();
  const writes = ['write', 'writeData', 'saveData', 'writeDataToNative'] as const;
  vi.stubGlobal('fetch', async () => Response.json({ message: 'no space left' }, { status: 507 }));
  for (const write of writes) await expect(files[write]('/data/app/a', 'text')).rejects.toThrow('no space');
  serveWrites(() => ({ result: false }));
  for (const write of writes) {
    await expect(files[write]('/data/app/a', 'text')).rejects.toThrow('save file fail');
  }
  // The server still refuses, so the picture can only arrive by the second way, as a `saveImage`
  // request with a data URL. Data that is not a blob gets no second try, as the loops above show.
  await files.writeData('/data/app/a.png', new Blob(['hi'], { type: 'image/png' }));
  expect(requests).toEqual([['saveImage', '/data/app/a.png', 'data:image/png;base64,aGk=']]);
});

test('a file server that never answers is given up, but a sleep of the phone does not count for that', async () => {
  vi.useFakeTimers();
  try {
    // Holds the response back until the test calls `answer`, so that the phone can sleep while the
    // write is under way.
    let answer = () => {};
    const answered = new Promise<Response>((resolve) => {
      answer = () => resolve(Response.json({ result: true }));
    });
    vi.stubGlobal('fetch', () => answered);
    const { files } = connect();
    const slow = files.write('/slow', 'text');
    sleepPhone(3600);
    // A minute on the timers after the sleep must not end the write, which still gets its answer.
    await vi.advanceTimersByTimeAsync(60_000);
    answer();
    expect(await slow).toEqual({ result: true });

    vi.stubGlobal('fetch', () => new Promise(() => undefined));
    // The expectations are attached before the time moves on. A rejection that nobody handles yet
    // would make the test run fail.
    const lost = [files.write('/lost', 'text'), files.read('/lost')].map((call) =>
      expect(call).rejects.toThrow('does not answer'),
    );
    await vi.advanceTimersByTimeAsync(600_000);
    await Promise.all(lost);
  } finally {
    vi.useRealTimers();
  }
});

test('saves a project in pieces of one file, then its picture', async () => {
  const posts = serveWrites(({ path }) => ({ result: true, filePath: `/tmp/${path}` }));
  const { files, requests } = connect({ saveVYX: 'saved' });
  expect(await files.saveVYX('id', ['a', 'b', 'c'], 1, 'shot', 2)).toBe('saved');

  // The first piece begins the file and the others are appended, so their order is the order of
  // the contents. The picture begins a file of its own.
  expect(posts.map(({ body, isAppend }) => `${body} ${isAppend}`)).toEqual([
    'a false',
    'b true',
    'c true',
    'shot false',
  ]);
  // Four writes but two paths: the three pieces share one, and the picture has the other.
  expect(new Set(posts.map(({ path }) => path)).size).toBe(2);
  // The save itself gets only the paths that the server answered, from the first piece and from
  // the picture.
  expect(requests).toEqual([['saveVYX', 'id', `/tmp/${posts[0]!.path}`, 1, `/tmp/${posts[3]!.path}`, 2, '']]);
});

type Saving = (files: VyxFileHelper, content: string) => Promise<unknown>;
/**
 * Brings the four ways of saving into one form in which only the content varies, so that the same
 * tests can run on each.
 */
const savings: Record<string, Saving> = {
  autoSave2Tmp: (files, content) => files.autoSave2Tmp(content, 1, 2),
  saveTempVYX: (files, content) => files.saveTempVYX('id', content, 1, 'shot', 2, 3, 4),
  saveVYX: (files, content) => files.saveVYX('id', content, 1, 'shot', 2),
  saveMultiCanvasShotImg: (files, content) => files.saveMultiCanvasShotImg('id', 'canvas', content),
};

test.each(Object.entries(savings))(
  '%s: of two projects that are saved in a row the second one stays, though the first is larger',
  async (_name, save) => {
    // `letGo` ends the wait of the large write, so the test decides when it is finished, without
    // relying on times.
    let letGo = () => {};
    const isWritten = new Promise<void>((resolve) => {
      letGo = resolve;
    });
    vi.stubGlobal('fetch', async (_address: string, { body }: RequestInit) => {
      if (body === 'large') await isWritten;
      // The content is returned as the path of the saved file. The later save request passes this
      // path on, which shows whose content it carries.
      return Response.json({ result: true, filePath: body });
    });
    const { files, requests } = connect();
    const saves = [save(files, 'large'), save(files, 'small')];
    // Without the queue, the small file would be written by now.
    await new Promise((resolve) => setTimeout(resolve));
    letGo();
    await Promise.all(saves);
    // The requests differ in where they put the path, so it is looked up by its value and not by
    // position.
    expect(
      requests.map((request) => request.find((value) => value === 'large' || value === 'small')),
    ).toEqual(['large', 'small']);
  },
);

/** Makes the phone take this long to write the content "large". */
function writeLargeIn(ms: number): void {
  vi.useFakeTimers();
  // Runs after a failed test too, so that fake timers don't leak into the next one.
  onTestFinished(() => void vi.useRealTimers());
  vi.stubGlobal('fetch', async (_address: string, { body }: RequestInit) => {
    if (body === 'large') await sleep(ms);
    return Response.json({ result: true, filePath: body });
  });
}

test('a project that takes too long to write does not replace a newer one', async () => {
  writeLargeIn(20_000);
  const { files, requests } = connect();
  const save = (content: string) => files.saveVYX('id', content, 1, 'shot', 2);
  // A recorded request is the method, the project id and then the path, so the third entry tells
  // which content was saved.
  const saved = () => requests.filter(([method]) => method === 'saveVYX').map(([, , content]) => content);
  // The large write takes 20 seconds while the small one waits behind it. It must be given up, and
  // its content must not be saved after the newer one.
  const large = expect(save('large')).rejects.toThrow('save file fail');
  const small = save('small');
  await vi.advanceTimersByTimeAsync(25_000);
  await Promise.all([large, small]);
  expect(saved()).toEqual(['small']);
  // If no other save waits, it may take any time.
  const alone = save('large');
  await vi.advanceTimersByTimeAsync(25_000);
  await alone;
  expect(saved()).toEqual(['small', 'large']);
});

test('a project that the phone is still taking over does not replace the next one', async () => {
  // The write takes 9 seconds, short enough not to be given up. Then the phone needs 5 more to
  // take the file over, and the small save has to wait for that too.
  writeLargeIn(9000);
  const { files } = connect();
  const kept: unknown[] = [];
  vi.spyOn(files, 'request').mockImplementation(async (_method, params) => {
    const [, content] = params as unknown[];
    if (content === 'large') await sleep(5000);
    // Noted after the sleep, so the list shows the order in which the phone finished, not the
    // order of the requests.
    kept.push(content);
  });
  const saves = ['large', 'small'].map((content) => files.saveVYX('id', content, 1, 'shot', 2));
  await vi.advanceTimersByTimeAsync(20_000);
  await Promise.all(saves);
  expect(kept).toEqual(['large', 'small']);
});

// What counts is the phone's final state. The request is given up after 5 seconds, but the phone
// goes on and finishes after 8, so the next save must not reach it before that.
test.each<[string, (files: VyxFileHelper) => Promise<unknown>]>([
  ['save', (files) => files.autoSave2Tmp('older', 1, 2)],
  ['deletion', (files) => files.deleteTmp()],
])('a %s that the phone finishes only after its timeout does not undo the next save', async (_, begin) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  serveWrites(({ body }) => ({ result: true, filePath: body }));
  const { files } = connect();
  let kept: unknown;
  vi.spyOn(files, 'request').mockImplementation(async (_method, params) => {
    const [content] = params as unknown[];
    // "newer" is kept at once, anything else after 8 seconds. If "newer" were sent at 5 seconds,
    // the late result would overwrite it at 8.
    const taking = sleep(content === 'newer' ? 0 : 8000).then(() => {
      kept = content;
    });
    return withTimeout(taking, 5000, NO_ANSWER) as never;
  });
  const late = expect(begin(files)).rejects.toBe(NO_ANSWER);
  const saved = files.autoSave2Tmp('newer', 1, 2);
  await vi.advanceTimersByTimeAsync(20_000);
  await Promise.all([late, saved]);
  expect(kept).toBe('newer');
});

// Pairs a question or change with the save that it has to wait for. The project and its temporary
// copies are saved by different requests, so the pairs differ.
test.each([
  ['getVyxFileInfo', 'saveVYX'],
  ['copyVYX', 'saveVYX'],
  ['renameVYX', 'saveVYX'],
  ['updateVYXShot', 'saveVYX'],
  ['updateTempVyxInfo', 'saveTempVYX'],
  ['readTmpProject', 'autoSave2Tmp'],
] as const)('%s means the project as it is being saved', async (method, save) => {
  serveWrites(() => ({ result: true, filePath: '/tmp/file' }));
  const { files, requests } = connect();
  // The method is taken off its object and called alone, so these methods must work without a
  // receiver. The cast gives them one common signature, and those that need no name ignore it.
  const ask: (id: string, name: string) => unknown = files[method];
  await Promise.all([savings[save]!(files, 'new'), ask('id', 'name')]);
  expect(requests.map(([name]) => name)).toEqual([save, method]);
});

// With questions queued in between, the first save is carried out although its write takes 20
// seconds and a later save waits. Otherwise the project would be opened and copied in an old
// state.
test('a project is opened and copied only after the save that is under way, but before later saves', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  vi.stubGlobal('fetch', async () => {
    await sleep(20_000);
    return Response.json({ result: true, filePath: '/tmp/file' });
  });
  const { files, requests } = connect();
  const done = Promise.all([
    savings.saveVYX!(files, 'large'),
    files.getVyxFileInfo('id'),
    files.copyVYX('id'),
    savings.saveVYX!(files, 'larger'),
  ]);
  // Long enough for the slow writes of both saves.
  await vi.advanceTimersByTimeAsync(120_000);
  await done;
  expect(requests.map(([name]) => name)).toEqual(['saveVYX', 'getVyxFileInfo', 'copyVYX', 'saveVYX']);
});

// The deletion comes while the old save is still writing its file. That save must fail, and a save
// begun after the deletion must go through.
test.each([
  ['deleteTmp', 'autoSave2Tmp'],
  ['deleteTempVYX', 'saveTempVYX'],
  ['deleteAllTempVyxFile', 'saveTempVYX'],
  ['deleteVYX', 'saveVYX'],
] as const)('after a %s no unfinished %s brings the old project back', async (remove, save) => {
  let letGo = () => {};
  const isWritten = new Promise<void>((resolve) => {
    letGo = resolve;
  });
  vi.stubGlobal('fetch', async () => {
    await isWritten;
    return Response.json({ result: true, filePath: '/tmp/file' });
  });
  const { files, requests } = connect();
  const saved = expect(savings[save]!(files, 'old')).rejects.toThrow('save file fail');
  const deleted = files[remove]('id');
  const next = savings[save]!(files, 'new');
  // Lets the held write go only after the deletion and the new save were asked for, so the old
  // save learns of both before it could send its request.
  letGo();
  await Promise.all([saved, deleted, next]);
  // The old save also deletes its temporary files. When that happens doesn't matter here, so these
  // requests are left out.
  const methods = requests.map(([method]) => method).filter((method) => method !== 'deleteDictory');
  // One save request is left, the new one after the deletion. The old save never reached the
  // phone.
  expect(methods).toEqual([remove, save]);
});

test('a deletion waits for the save before it, and the next save for the deletion', async () => {
  serveWrites(() => ({ result: true, filePath: '/tmp/file' }));
  const { files } = connect();
  const steps: string[] = [];
  vi.spyOn(files, 'request').mockImplementation(async (method) => {
    // Records the beginning and the end of each request. Two requests that overlapped would show
    // as two beginnings in a row.
    steps.push(method);
    await sleep(method === 'saveVYX' ? 20 : 10);
    steps.push(`${method} done`);
  });
  const save = (content: string) => files.saveVYX('id', content, 1, 'shot', 2);
  const saved = save('old');
  // Waits until the old save has reached the phone. From then on it can't be dropped, so the
  // deletion has to wait for its end.
  await vi.waitFor(() => expect(steps).toEqual(['saveVYX']));
  // The phone's list may send the request twice.
  await Promise.all([saved, files.deleteVYX('id'), files.deleteVYX('id'), save('new')]);
  const change = ['saveVYX', 'saveVYX done'];
  const deletion = ['deleteVYX', 'deleteVYX done'];
  expect(steps).toEqual([...change, ...deletion, ...deletion, ...change]);

  // Empties the same array, as the mock keeps adding to it.
  steps.length = 0;
  const copied = files.copyVYX('id');
  await vi.waitFor(() => expect(steps).toEqual(['copyVYX']));
  await Promise.all([copied, files.deleteVYX('id')]);
  // A copy that is under way holds up a deletion just as a save does. Otherwise the project could
  // vanish while it is being copied.
  expect(steps).toEqual(['copyVYX', 'copyVYX done', ...deletion]);
});

test('a save that the phone never answers delays the next one by ten seconds, and questions wait for both', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  serveWrites(() => ({ result: true, filePath: '/tmp/file' }));
  const { files } = connect();
  // Only the first request stays without an answer. The later ones go through to the real method
  // and the table.
  const request = vi.spyOn(files, 'request').mockReturnValueOnce(new Promise(() => {}));
  // None of the three calls is awaited, as the first save might never settle.
  void files.saveVYX('id', 'old', 1, 'shot', 2);
  void files.saveVYX('id', 'new', 1, 'shot', 2);
  void files.getVyxFileInfo('id');
  // The second save may begin after ten seconds. One more second leaves time for it and for the
  // question behind it.
  await vi.advanceTimersByTimeAsync(11_000);
  expect(request.mock.calls.map(([method]) => method)).toEqual(['saveVYX', 'saveVYX', 'getVyxFileInfo']);
});

test('on an iPhone, a draft is stored whole, though its own scheme loses blobs', async () => {
  // This global makes the page look as if it ran on an iPhone.
  vi.stubGlobal('webkit', { messageHandlers: { LinkNative: { postMessage() {} } } });
  const posts = serveWrites(() => ({ result: true, filePath: '/tmp/file' }));
  await connect().files.saveTempVYX('id', ['{', new Blob(['}'])], 1, new Blob(['shot']), 2, 3, 4);
  // A body that is still a blob counts as an empty text, as if its contents had been lost. The
  // comparison therefore passes only if the service converted the blobs before sending.
  const stored = posts.map(({ body }) => (body instanceof Blob ? '' : new Response(body as BodyInit).text()));
  expect(await Promise.all(stored)).toEqual(['{', '}', 'shot']);
});

// The second of three pieces is refused. The first is already on the phone, and a project made of
// the rest would look complete.
test('a project that has lost a piece is not saved, and its rest is deleted from the phone', async () => {
  const posts = serveWrites(({ body }) => ({ result: body !== 'b', filePath: '/tmp/file' }));
  const { files, requests } = connect();
  await expect(files.saveVYX('id', ['a', 'b', 'c'], 1, 'shot', 2)).rejects.toThrow('save file fail');
  // A project without any pieces fails in the same way, instead of being saved empty.
  await expect(files.autoSave2Tmp([], 1, 2)).rejects.toThrow('save file fail');
  expect(requests[0]).toEqual(['deleteDictory', 'temporary', `/${posts[0]!.path}`]);
  // No save request was sent in either case, only deletions.
  expect(new Set(requests.map(([method]) => method))).toEqual(new Set(['deleteDictory']));
});

// The number counts the requests that delete temporary files, one for the project and one for the
// picture. After a timeout it is 0, because the phone may still be reading the files.
test.each<[string, () => Promise<unknown>, number]>([
  ['refuses', () => Promise.reject('no space left'), 2],
  ['has not saved, as it answers', async () => false, 2],
  ['has not answered in time, and may still be saving', () => Promise.reject(NO_ANSWER), 0],
])('a project that the phone %s', async (_, answer, removed) => {
  serveWrites(() => ({ result: true, filePath: '/tmp/file' }));
  const { files } = connect();
  vi.spyOn(files, 'request').mockImplementation((method) =>
    method === 'saveVYX' ? answer() : Promise.resolve(),
  );
  // Settles the save and the bare answer side by side. If they are equal, the caller got the
  // phone's own result or reason unchanged, and the clean-up did not hide it.
  const [told, meant] = await Promise.allSettled([files.saveVYX('id', 'a', 1, 'shot', 2), answer()]);
  expect(told).toEqual(meant);
  expect(vi.mocked(files.request)).toHaveBeenCalledTimes(1 + removed);
});

// The two failures reach the caller differently: a refusal resolves to undefined, an error status
// rejects. Both must be followed by the removal of what was written.
test.each([
  ['refused', () => Response.json({ result: false, filePath: '' })],
  ['broken off', () => new Response('no space', { status: 500 })],
])('a generated picture whose saving is %s is deleted completely', async (_how, answer) => {
  vi.stubGlobal('fetch', async () => answer());
  const { files, requests } = connect();
  const saved = files.saveAiImg('project', 'picture', '1', 'text');
  expect(await saved.catch(() => undefined)).toBeUndefined();
  // The path is whole and the same as in the write, and the file is removed once.
  expect(requests).toEqual([['removeSync', '/data/app/aiImages/project/picture/1']]);
});

test.each(['shareFile', 'shareVYX'] as const)(
  '%s: sharing does not time out while the user writes a message to go with the file',
  async (share) => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const hub = new MiddleCenter();
    const answer = (id: number) => hub.onResponse({ id, code: 0, data: 'shared' });
    // The phone answers only after five minutes, far longer than ordinary requests are given here.
    hub.delegate = { request: ({ id }) => void setTimeout(answer, 300_000, id) };
    const shared = new VyxFileHelper(hub)[share]('/data/app/a');
    await Promise.all([vi.advanceTimersByTimeAsync(300_000), expect(shared).resolves.toBe('shared')]);
  },
);

test('a missing file has no state, and a file that the phone does not describe is an error', async () => {
  // Some phones return flags as numbers.
  for (const exists of [false, 0]) {
    // Both false and 0 mean that the file is absent, and the phone is not asked for a description.
    const { files, requests } = connect({ exists });
    expect(await files.statFile('a')).toBeUndefined();
    expect(requests).toEqual([['exists', '/data/app/a']]);
  }
  // Two ways to know nothing: the file exists but its description is null, or the question whether
  // it exists gets no usable answer. The pattern accepts the message of either.
  for (const exists of [true, null]) {
    await expect(connect({ exists, statFile: null }).files.statFile('a')).rejects.toThrow(
      /tells nothing|empty/,
    );
  }
});

test.each([
  ['lost', () => Promise.reject(NO_ANSWER)],
  ['empty', async () => null],
])('an answer that is %s does not say whether a file is there', async (_, answer) => {
  const { files } = connect({ exists: 1 });
  // Spoils the first answer only. The question is repeated and gets 1 from the table, which has to
  // come out as true.
  const request = vi.spyOn(files, 'request').mockImplementationOnce(answer as never);
  expect(await files.exists('a')).toBe(true);
  request.mockImplementation(answer as never);
  // When the repeated question is spoiled as well, the call rejects. Returning false would let
  // callers treat an existing file as missing.
  await expect(files.exists('a')).rejects.toBeDefined();
});

/**
 * `end` holds the result or the message of the error, and is absent while the transfer is still
 * running.
 */
type Outcome = { progress: unknown[]; end?: unknown };

/** Starts a transfer, sends it the events, and returns what its caller was told. */
async function follow(
  start: (files: VyxFileHelper, onProgress: (progress: unknown) => void) => Promise<unknown>,
  eventName: string,
  events: unknown[],
  answers?: Answers,
): Promise<Outcome> {
  const { files, push } = connect(answers);
  const outcome: Outcome = { progress: [] };
  // Not awaited, as the transfer can end only through the events that are sent below.
  start(files, (progress) => outcome.progress.push(progress)).then(
    (result) => {
      outcome.end = result;
    },
    (error) => {
      outcome.end = error.message;
    },
  );
  for (const data of events) push(eventName, data);
  // Lets the pending promise callbacks run before the outcome is read.
  await new Promise((resolve) => setTimeout(resolve));
  return outcome;
}

/**
 * Takes the type from `follow`, so the starters below can't drift from what it calls.
 */
type Start = Parameters<typeof follow>[0];
const uploadGcode: Start = (files, onProgress) => files.uploadGcode('url', '', '', 'a', false, onProgress);
const openCloudVyx: Start = (files, onProgress) => files.openCloudVyx('id', onProgress);
const downloadVyx: Start = (files, onProgress) => files.downloadVyx(1, 2, 3, 4, onProgress);
const uploadVyxPhoto: Start = (files, onProgress) => files.uploadVyxPhoto(1, 2, 3, onProgress);

// The events of each kind of transfer end it in their own way. For `uploadGcode`, 10 and "90" are
// progress, text that parses as an object is the result, and the 95 after it is ignored. For
// `openCloudVyx` a path is the result, and -1 is told as progress before it fails. For
// `uploadVyxPhoto` the code decides: 0 is progress, 1 brings the address and -3 is a cancel.
test.each<[string, Start, unknown[], Outcome]>([
  ['uploadGcode', uploadGcode, [10, '90', '{"code":0}', 95], { progress: [10, '90'], end: { code: 0 } }],
  ['uploadGcode', uploadGcode, [10, -1], { progress: [10], end: 'uploadGcode error' }],
  ['uploadGcode', uploadGcode, ['<html>'], { progress: [], end: 'uploadGcode error' }],
  ['openCloudVyx', openCloudVyx, [10, 'path'], { progress: [10], end: 'path' }],
  ['openCloudVyx', openCloudVyx, [-1, 10], { progress: [-1], end: 'openCloudVyx error' }],
  [
    'uploadVyxPhoto',
    uploadVyxPhoto,
    [
      { code: 0, progress: 5 },
      { code: 1, url: 'u' },
    ],
    { progress: [5], end: 'u' },
  ],
  ['uploadVyxPhoto', uploadVyxPhoto, [{ code: -3 }], { progress: [-3], end: 'Cancel' }],
])('follows %s to its end', async (eventName, start, events, outcome) => {
  expect(await follow(start, eventName, events)).toEqual(outcome);
});

// No events are sent, so the error must come from the answer to the request itself, which is false
// for one transfer and empty for the other.
test('fails a transfer that the phone refuses', async () => {
  const refused = { uploadGcode: false, openCloudVyx: '' };
  expect((await follow(uploadGcode, '', [], refused)).end).toBe('upload error');
  expect((await follow(openCloudVyx, '', [], refused)).end).toBe('open error');
});

test('counts a project download as done once it has begun, and still tells its progress', async () => {
  const { files, push } = connect();
  const progress: unknown[] = [];
  // Resolves on the answer to the request, before any event. The callback must stay connected
  // after that, and even the -1 is only passed to it, as the promise is already settled.
  expect(await downloadVyx(files, (value) => progress.push(value))).toBe(true);
  push('downloadVyx', 50);
  push('downloadVyx', -1);
  expect(progress).toEqual([50, -1]);
});

test('tells downloads of the same moment apart, and cancels the one that is meant', async () => {
  // Freezes the clock, so that ids made from the time alone would be equal and the events below
  // would reach the wrong download.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now());
  const { files, requests, push } = connect();
  const cancels: (() => void)[] = [];
  const options = { pathToSave: 'to', onCancel: (cancel: () => void) => void cancels.push(cancel) };
  const downloads = ['a', 'b', 'c'].map((url) => files.downloadFile(url, options));
  // The task id is the third parameter of the request. The events have to carry it, as the three
  // downloads share one event name.
  const [first, second, third] = requests.map(([, , , taskId]) => taskId);

  cancels[1]!();
  expect(requests.at(-1)).toEqual(['cancelDownloadFile', second]);
  // The events come in another order than the downloads began, so only the id can match them: -3
  // is a cancel, 1 a success with its path, and -2 a network error.
  push('downloadFile', { taskId: second, code: -3 });
  push('downloadFile', { taskId: first, code: 1, path: '/first' });
  push('downloadFile', { taskId: third, code: -2 });

  await expect(downloads[1]).rejects.toThrow('cancel');
  await expect(downloads[2]).rejects.toThrow('networkError');
  expect(await downloads[0]).toBe('/first');
});

test('photos that are stored at the same time get their own addresses, also after one that never ends', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { files, requests, push } = connect();
  // The events of these uploads don't say which photo they mean. The service therefore has to send
  // the photos one by one.
  const photos = ['a', 'b', 'c'].map((path) => files.uploadVyxPhoto(path, 2, 3));
  const end = async (url: string) => {
    push('uploadVyxPhoto', { code: 1, url });
    await vi.advanceTimersByTimeAsync(0);
  };
  await end('of a');
  // "c" is not sent yet, as "b" has taken the turn.
  expect(requests.map(([, path]) => path)).toEqual(['a', 'b']);
  // "b" never gets an event. After a minute without one its turn ends, "c" is sent, and the next
  // address belongs to "c".
  await vi.advanceTimersByTimeAsync(61_000);
  await end('of c');
  expect(await Promise.all([photos[0], photos[2]])).toEqual(['of a', 'of c']);
  // Shows that the queue still works after the photo that was given up.
  const next = files.uploadVyxPhoto('d', 2, 3);
  await end('of d');
  expect(await next).toBe('of d');
});

// The first project can still arrive, report its cancel or stay silent. In each case its caller
// hears nothing more, and the second one opens.
test.each([[['/a']], [[-3]], [[]]])(
  'a tap on a second project while the first still loads opens only the second (%j)',
  async (eventsOfFirst) => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const { files, requests, push } = connect();
    const heard: unknown[] = [];
    const open = (id: string) => {
      // One function receives progress, result and error alike, so anything told to the first
      // caller would appear in the list.
      const hear = (told: unknown) => void heard.push([id, told]);
      files.openCloudVyx(id, hear).then(hear, hear);
    };
    open('a');
    open('b');
    // The second tap sends a cancel but not yet its own request. An event names no project, so a
    // late one of the first would be taken for the second.
    expect(requests).toEqual([['openCloudVyx', 'a'], ['cancelDownloadVyx']]);
    for (const event of eventsOfFirst) push('openCloudVyx', event);
    // After an end or a cancel the second request follows at once. Without any event it follows
    // after a wait of at most 3 seconds.
    await vi.advanceTimersByTimeAsync(eventsOfFirst.length ? 0 : 3000);
    expect(requests.at(-1)).toEqual(['openCloudVyx', 'b']);
    push('openCloudVyx', '/b');
    await vi.advanceTimersByTimeAsync(0);
    expect(heard).toEqual([['b', '/b']]);
  },
);

// Events arrive 2 seconds apart, so each comes before a silence of 3 seconds is over. Progress
// must start the wait anew: in the first row the second project is still held back after 6
// seconds.
test.each([
  ['reports the end', [50, 75, '/a']],
  ['reports a failure', [50, 75, -3]],
  ['reports nothing more', [50]],
])('after a cancel the next project waits until the phone %s about the first', async (_, events) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { files, requests, push } = connect();
  void files.openCloudVyx('a');
  const next = files.openCloudVyx('b');
  for (const event of events) {
    await vi.advanceTimersByTimeAsync(2000);
    // Checked before the event is pushed, as an end lets the second project begin.
    expect(requests).not.toContainEqual(['openCloudVyx', 'b']);
    push('openCloudVyx', event);
  }
  await vi.advanceTimersByTimeAsync(3000);
  expect(requests.at(-1)).toEqual(['openCloudVyx', 'b']);
  push('openCloudVyx', '/b');
  expect(await next).toBe('/b');
});

test('a cancel while the second project waits for the first opens neither', async () => {
  const { files, requests, push } = connect();
  void files.openCloudVyx('a');
  const second = files.openCloudVyx('b');
  // Comes while the second project is still waiting, so it must withdraw a request that was never
  // sent.
  void files.cancelOpenCloudVyx();
  push('openCloudVyx', -3);
  await expect(second).rejects.toThrow('canceled');
  // Gives a wrongly kept second request the chance to be sent, which the list below would show.
  await new Promise((resolve) => setTimeout(resolve));
  // The first cancel was sent when the second project displaced the first, the other by the
  // explicit call.
  expect(requests.map(([method]) => method)).toEqual([
    'openCloudVyx',
    'cancelDownloadVyx',
    'cancelDownloadVyx',
  ]);
});

describe('two programs for two machines', () => {
  // Starts an upload and keeps its cancel function, which the service hands over through a
  // callback. A failure is turned into its message, so `end` never rejects and may be awaited
  // late.
  const send = (files: VyxFileHelper, url: string) => {
    let cancel!: () => void;
    const end = files
      .uploadGcode(url, '', '', 'a', false, undefined, (it) => {
        cancel = it;
      })
      .catch(({ message }) => message);
    return { end, cancel: () => cancel() };
  };
  const turn = () => new Promise((resolve) => setTimeout(resolve));

  test('are sent one after the other', async () => {
    const { files, requests, push } = connect();
    const [first, second] = [send(files, 'first'), send(files, 'second')];
    await turn();
    // Both uploads were asked for, but the second is held back, as the events don't say which of
    // them they mean.
    expect(requests.map(([, url]) => url)).toEqual(['first']);
    push('uploadGcode', '{"code":0}');
    expect(await first.end).toEqual({ code: 0 });
    await turn();
    push('uploadGcode', '{"code":1}');
    expect(await second.end).toEqual({ code: 1 });
    // A cancel after the end must do nothing. If it were sent, it would hit whatever upload runs
    // at that time.
    first.cancel();
    expect(requests.map(([, url]) => url)).toEqual(['first', 'second']);
  });

  test('are cancelled one by one', async () => {
    const { files, requests, push } = connect();
    const [first, second, third] = ['first', 'second', 'third'].map((url) => send(files, url));
    second!.cancel();
    // The second upload was still waiting, so it ends at once and the phone hears nothing of it.
    expect(await second!.end).toBe('canceled');
    expect(requests).toHaveLength(1);
    first!.cancel();
    // The first one is running. Its cancel is sent to the phone, and the upload ends when the
    // phone reports -1.
    push('uploadGcode', -1);
    expect(await first!.end).toBe('uploadGcode error');
    await turn();
    // The cancel request has no address, so its method name stands in the list instead.
    expect(requests.map(([method, url]) => url ?? method)).toEqual(['first', 'cancelUploadGcode', 'third']);
    push('uploadGcode', '{}');
    expect(await third!.end).toEqual({});
  });

  // The request to start times out, which leaves open whether the phone has begun. Progress heard
  // before that shows that it has, and the upload goes on. Without it, a cancel is sent and the
  // upload ends with the phone's -1.
  test.each([
    ['is ended', [], ['uploadGcode', 'cancelUploadGcode'], [-1, 'uploadGcode error']],
    ['goes on if the phone reports its progress', [10], ['uploadGcode'], ['{"code":0}', { code: 0 }]],
  ])('an upload whose start is not answered in time %s', async (_, heard, methods, [told, outcome]) => {
    const { files, requests, push } = connect({ uploadGcode: Promise.reject(NO_ANSWER) });
    const { end } = send(files, 'url');
    for (const progress of heard) push('uploadGcode', progress);
    await turn();
    expect(requests.map(([method]) => method)).toEqual(methods);
    push('uploadGcode', told);
    expect(await end).toEqual(outcome);
  });

  test('an upload that the phone begins after its end is cancelled again', async () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const { files, requests, push } = connect({ uploadGcode: Promise.reject(NO_ANSWER) });
    const { end } = send(files, 'url');
    await vi.advanceTimersByTimeAsync(0);
    // Progress after the cancel means that the phone began the upload all the same, so the cancel
    // is sent a second time.
    push('uploadGcode', 10);
    await vi.advanceTimersByTimeAsync(3000);
    await end;
    const stop = 'cancelUploadGcode';
    expect(requests.map(([method]) => method)).toEqual(['uploadGcode', stop, stop]);

    // The phone may have been reading the file until now.
    push('uploadGcode', 20);
    // The upload has ended for its caller, but its late progress still triggers a cancel, the
    // third one after the single start.
    expect(requests).toHaveLength(4);
  });

  test('an upload from an earlier page is cancelled when the phone begins it late, but no later upload', async () => {
    const { files, requests, push } = connect();
    const stop = 'cancelUploadGcode';
    // Sends a cancel at once, without knowing whether an upload is running.
    files.endLeftOrder();
    await turn();
    expect(requests).toEqual([[stop]]);
    // The phone begins the left upload only now, and the first cancel came too early for it. Even
    // a progress of 0 has to cause another.
    push('uploadGcode', 0);
    expect(requests).toEqual([[stop], [stop]]);
    // Ends the watch over the old upload. Without this step the progress of the next upload could
    // be taken for that of the old one.
    push('uploadGcode', -1);
    const { end } = send(files, 'url');
    push('uploadGcode', 10);
    push('uploadGcode', '{"code":0}');
    expect(await end).toEqual({ code: 0 });
    // Two cancels and one start: the progress of the new upload has caused no further cancel.
    expect(requests).toHaveLength(3);
  });

  test('the next upload waits for the end of one that was cancelled while the phone read its file, but not forever', async () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const { files, requests, push } = connect();
    const [first, second, third] = ['first', 'second', 'third'].map((url) => send(files, url));
    const sent = () => requests.map(([method, url]) => url ?? method);
    first!.cancel();
    await vi.advanceTimersByTimeAsync(5000);
    // The caller is told of the cancel after at most 5 seconds, though the phone has not confirmed
    // it. The second upload is not sent yet.
    expect(await first!.end).toBe('canceled');
    // Late progress repeats the cancel. The result that follows is the phone's sign that the first
    // upload is over, which lets the second begin.
    push('uploadGcode', 100);
    push('uploadGcode', '{"code":0}');
    await vi.advanceTimersByTimeAsync(0);
    const stop = 'cancelUploadGcode';
    expect(sent()).toEqual(['first', stop, stop, 'second']);

    second!.cancel();
    // This time the phone reports nothing about the cancelled upload. After 14 seconds at most the
    // third one is sent anyway.
    await vi.advanceTimersByTimeAsync(14_000);
    expect(sent().at(-1)).toBe('third');
    push('uploadGcode', '{"code":0}');
    expect(await third!.end).toEqual({ code: 0 });
  });

  // The failure event may belong to the upload before, while this one can still begin on the
  // phone. The caller gets the error, and a cancel must go out, either right away or when the
  // phone reports its first progress.
  test.each([
    ['before its start is cancelled', new Promise(() => {}), []],
    ['is cancelled when the phone begins it', true, [0]],
  ])(
    'an upload that fails %s, as the phone may have meant the one before it',
    async (_, uploadGcode, heard) => {
      const { files, requests, push } = connect({ uploadGcode });
      const { end } = send(files, 'url');
      await turn();
      push('uploadGcode', -1);
      expect(await end).toBe('uploadGcode error');
      for (const progress of heard) push('uploadGcode', progress);
      expect(requests.map(([method]) => method)).toEqual(['uploadGcode', 'cancelUploadGcode']);
    },
  );
});
