/*
 * Sends files through the store uploader and the presigned uploader to a simulated cloud, then
 * checks what the callbacks report and what the cloud holds afterwards. One cloud and one
 * StoreUploader serve the whole run, so the tests share cloud.state. A test builds a config,
 * passes it to upload, and outcome turns the callbacks into a plain result. Objects and mocks are
 * reset after each test; a test that changes other state has to undo that itself.
 */
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from 'vitest';
import { StoreType, type UploadConfig, type UploadOptions } from '@/common/cloud-upload/store';
import { StoreUploader } from '@/common/cloud-upload/store-uploader';
import { UploadService } from '@/common/cloud-upload/upload-service';
import type { sendWithProgress } from '@/main/device/channel/http-progress';
import { PresignedUploader } from '@/main/device/upload/presigned-uploader';
import { freeAddress } from '@/tests/harness/free-address';
import { type Cloud, startCloud } from '.';

const MIB = 1024 ** 2;
/**
 * Must equal the token under which CloudState knows its first user from the start; an unknown
 * token ends in "auth error".
 */
const TOKEN = 'desktop-user-token';

let cloud: Cloud;
let uploader: StoreUploader;

beforeAll(async () => {
  cloud = await startCloud({ address: await freeAddress() });
  // The braces are literal text, not interpolation, so the uploader receives the address with the
  // placeholder still in it.
  const bucket = `${cloud.url}/objects/{bucket}`;
  const addresses = { protocol: 'http:', oss: bucket, s3: bucket };
  uploader = new StoreUploader(`${cloud.url}/common`, {
    addresses,
    checksSize: true,
    givesReadAddress: true,
  });
});
afterAll(() => cloud.stop());
// The tests reuse one file name. Those on overwriting need it free at first and count the stored
// objects, so leftovers would fail them.
afterEach(() => {
  vi.restoreAllMocks();
  cloud.state.objects.clear();
});

function config(ossType: number, overwrite = true): UploadConfig {
  const host = `${new URL(cloud.url).host}/objects`;
  const credentials = { accessKeyId: 'id', accessKeySecret: 'secret', stsToken: 'sig=1' };
  return {
    ...credentials,
    ossType,
    overwrite,
    host,
    ossHost: host,
    region: 'r',
    bucket: 'b',
    prefixDir: 'p/',
  };
}

/** Waits for the outcome, which is only reported by the callbacks. */
async function outcome(run: (options: UploadOptions) => Promise<void>, options: UploadOptions = {}) {
  const progress: number[] = [];
  // Stays empty when neither final callback comes, so a test has to check url or error and not
  // just that the run returned.
  const result: { url?: string; readAddress?: string; error?: Error } = {};
  await run({
    ...options,
    callback: {
      // A test's own callbacks are spread in after these and replace those of the same name: with
      // its own onProgress, the returned progress stays empty.
      onProgress: (percent) => progress.push(percent),
      onSuccess: (url, readAddress) => Object.assign(result, { url, readAddress }),
      onError: (error) => Object.assign(result, { error }),
      ...options.callback,
    },
  });
  return { ...result, progress };
}

/**
 * The space and the plus sign in the name test the encoding: they must come back as %20 and %2B.
 */
const upload = (to: UploadConfig, file: Blob, options?: UploadOptions) =>
  outcome((all) => uploader.uploadWithConfig(to, file, 'my log+1.txt', all), options);

const sentRequests = () => vi.spyOn(globalThis, 'fetch');

describe.each([
  ['OSS', StoreType.OSS],
  ['Azure', StoreType.AZURE],
  ['S3', StoreType.S3],
])('a file goes to %s', (_name, type) => {
  it.each([
    ['at once', 1000],
    ['in parts', 6 * MIB + 1],
  ])('%s', async (_how, size) => {
    // The value changes every 1024 bytes and wraps at 256, so byte 1024 holds 1 and byte 262144
    // holds 0 again. Bytes that are lost or shifted in a large file thus show in the comparison.
    const content = new Uint8Array(size).map((_, at) => at >> 10);
    const { url, readAddress, error, progress } = await upload(config(type), new Blob([content]));
    expect(error).toBeUndefined();
    expect(url).toMatch(/\/p\/my%20log%2B1\.txt$/);
    expect(progress.at(-1)).toBe(100);
    const stored = await (await fetch(readAddress!)).arrayBuffer();
    expect(Buffer.compare(Buffer.from(stored), Buffer.from(content))).toBe(0);
    expect(cloud.state.objectParts.size).toBe(0);
  });

  it.each([
    ['small', 1000],
    ['large', 6 * MIB],
  ])('and replaces no %s object unless it may', async (_what, size) => {
    const file = new Blob([new Uint8Array(size)]);
    // "first" is 5 bytes long. The refused upload must leave exactly this object, which is why the
    // lengths below are [5].
    await upload(config(type, false), new Blob(['first']));
    const { url, error } = await upload(config(type, false), file);
    expect(url).toBeUndefined();
    expect(error!.message).toBe('upload error status 412');
    expect([...cloud.state.objects.values()].map(({ length }) => length)).toEqual([5]);
    expect((await upload(config(type), file)).error).toBeUndefined();
  });
});

it.each([
  ['OSS', StoreType.OSS],
  ['S3', StoreType.S3],
])('a phone whose clock is a day late stores a file at %s all the same', async (_, type) => {
  cloud.state.storeClockAhead = 24 * 3600 * 1000;
  const { url, error } = await upload(config(type), new Blob(['report']));
  // Set back before the expectations, because a failing one would otherwise leave the clock a day
  // ahead for the later tests.
  cloud.state.storeClockAhead = 0;
  expect(error).toBeUndefined();
  expect(url).toBeDefined();
});

describe('the S3 store', () => {
  it('takes exactly 5 MiB in one request, and one byte more in two parts', async () => {
    const fetch = sentRequests();
    await upload(config(StoreType.S3), new Blob([new Uint8Array(5 * MIB)]));
    // Reads the recorded calls anew each time, so after mockClear it lists the second upload
    // alone.
    const methods = () => fetch.mock.calls.map(([, request]) => request!.method);
    expect(methods()).toEqual(['PUT', 'HEAD']);
    fetch.mockClear();
    await upload(config(StoreType.S3), new Blob([new Uint8Array(5 * MIB + 1)]), { contentEncoding: 'gzip' });
    // 5 MiB + 1 is 5242881 bytes: one POST opens the upload, two PUTs carry 5242880 bytes and 1
    // byte, and another POST completes it.
    expect(methods()).toEqual(['POST', 'PUT', 'PUT', 'POST', 'HEAD']);
    const [created, , second] = fetch.mock.calls.map(([, request]) => request!);
    // In a multipart upload S3 takes the object's metadata from the request that creates it, so
    // the encoding has to stand there and not on the parts.
    expect(created!.headers).toMatchObject({ 'content-encoding': 'gzip' });
    expect((second!.body as Blob).size).toBe(1);
  });

  it('forgets the parts of an upload that the user ends', async () => {
    // Does nothing until the uploader hands over its abort operation; from then on the next
    // progress report ends the upload.
    let abort = () => {};
    const callback: UploadOptions['callback'] = {
      AbortController: (operation) => {
        abort = operation;
      },
      onProgress: () => abort(),
    };
    const file = new Blob([new Uint8Array(12 * MIB)]);
    const { url, error } = await upload(config(StoreType.S3), file, { callback });
    expect(url).toBeUndefined();
    expect(error!.name).toBe('AbortError');
    expect(cloud.state.objectParts.size).toBe(0);
    expect(cloud.state.objects.size).toBe(0);
  });
});

it('an object that arrived incomplete is no success', async () => {
  // The real method is bound before the spy takes its place; calling objects.set inside the mock
  // would call the mock again without end.
  const set = cloud.state.objects.set.bind(cloud.state.objects);
  vi.spyOn(cloud.state.objects, 'set').mockImplementation((path, content) => set(path, content.slice(1)));
  const { url, error } = await upload(config(StoreType.S3), new Blob(['12345']));
  expect(url).toBeUndefined();
  expect(error!.message).toBe('文件完整性校验失败: 期望 5 字节, 实际 4 字节');
});

it('a file without a public address is no success', async () => {
  const { url, error } = await upload({ ...config(StoreType.S3), host: null as never }, new Blob(['12345']));
  expect([url, error]).toEqual([undefined, expect.any(Error)]);
});

it('the upload service names the store to a user and to an app with a key', async () => {
  const file = new File(['text'], 'a.txt');
  const asUser = await outcome((options) => uploader.upload(TOKEN, 'app', file, 'a.txt', options));
  const asApp = await outcome((options) => uploader.uploadWithAppKey('app', file, 'b.txt', 'key', options));
  // This token belongs to nobody, so userByToken finds no user for it.
  const asNobody = await outcome((options) => uploader.upload('wrong', 'app', file, 'c.txt', options));
  expect([asUser.url, asApp.url]).toEqual([
    `${cloud.url}/objects/uploads/a.txt`,
    `${cloud.url}/objects/uploads/b.txt`,
  ]);
  expect(asNobody.error!.message).toBe('auth error');
});

describe('an address signed beforehand', () => {
  const send: typeof sendWithProgress = async ({ url, method, headers, data }, { onUploadProgress }) => {
    // The only transfer report, at one half. It appears below as 60, midway between 20 and 100.
    onUploadProgress?.({ loaded: 500, total: 1000, progress: 0.5 });
    const { status } = await fetch(url!, { method, headers, body: data as Blob });
    return { status, data: '' };
  };
  const file = new File([new Uint8Array(1000)], 'log.gz');

  it('takes a file', async () => {
    const presigned = new PresignedUploader(`${cloud.url}/common`, send);
    const { url, progress } = await outcome((options) =>
      presigned.upload(TOKEN, 'app', file, 'log.gz', options),
    );
    expect(progress).toEqual([0, 5, 10, 20, 60, 100]);
    expect((await (await fetch(url!)).arrayBuffer()).byteLength).toBe(1000);
  });

  it('takes one that needs no headers', async () => {
    const presigned = new PresignedUploader(`${cloud.url}/common`, send);
    const [uploadUrl, url] = [`${cloud.url}/objects/uploads/a.gz`, 'there'];
    const address = { uploadUrl, url, method: 'PUT', headers: null, successStatus: 200 };
    // Mocked on the prototype, so it takes effect whichever instance the uploader uses. The
    // address "there" is never fetched; it only has to be passed on unchanged.
    vi.spyOn(UploadService.prototype, 'getAddresses').mockResolvedValue([address]);
    const sent = await outcome((options) => presigned.upload(TOKEN, 'app', file, 'a.gz', options));
    expect(sent).toMatchObject({ url: 'there' });
  });

  it('may refuse it', async () => {
    const presigned = new PresignedUploader(`${cloud.url}/common`, async () => ({ status: 403, data: '' }));
    const { error } = await outcome((options) => presigned.upload(TOKEN, 'app', file, 'log.gz', options));
    expect(error!.message).toBe('上传失败: 403');
  });

  it('is called without the headers that a web view sets by itself', () => {
    // Browsers forbid scripts to set Host and names that begin with Sec- or Proxy-, in whatever
    // case; the other two must survive.
    const headers = {
      Host: 'a',
      'Sec-Fetch-Mode': 'b',
      'proxy-x': 'c',
      'Content-Type': 'd',
      'x-amz-acl': 'e',
    };
    const presigned = new PresignedUploader(cloud.url);
    expect(presigned.filterForbiddenHeaders(headers)).toEqual({ 'Content-Type': 'd', 'x-amz-acl': 'e' });
  });
});
