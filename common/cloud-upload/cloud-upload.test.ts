import { describe, expect, it } from 'vitest';
import { contentTypeOf } from './content-types';
import { encodeKey } from './object-path';
import { ossSigning, RequestSigner, s3Signing } from './request-signer';

describe('the signature', () => {
  // Both from the stores' own documentation.
  it('opens an S3 object for everybody', () => {
    const signer = new RequestSigner({
      scheme: s3Signing,
      credentials: {
        accessKeyId: 'AKIAIOSFODNN7EXAMPLE',
        accessKeySecret: 'wJalrXUtnFEMI/K7MDENG/bPxRfiCYEXAMPLEKEY',
      },
      region: 'us-east-1',
      now: () => new Date('2013-05-24T00:00:00Z'),
    });
    const address = signer.presign(new URL('https://examplebucket.s3.amazonaws.com/test.txt'), 86400);
    expect(new URL(address).searchParams.get('X-Amz-Signature')).toBe(
      'aeeed9bbccd4d02ee5c0109b86d86835f995330da4c265957d157751f604d404',
    );
  });

  it('lets a request to OSS pass', () => {
    const signer = new RequestSigner({
      scheme: ossSigning,
      credentials: { accessKeyId: 'ak', accessKeySecret: 'sk' },
      region: 'cn-hangzhou',
      pathOf: ({ pathname }) => `/bucket${pathname}`,
      now: () => new Date('2023-12-16T16:20:57Z'),
    });
    const url = new URL('https://bucket.oss-cn-hangzhou.aliyuncs.com/1234%2B-/123/1.txt');
    url.search = 'param1=value1&%2Bparam1=value3&%7Cparam1=value4&%2Bparam2&%7Cparam2&param2';
    const headers = { 'x-oss-head1': 'value', abc: 'value', 'content-type': 'text/plain' };
    expect(signer.sign({ method: 'PUT', url, headers }).authorization).toBe(
      'OSS4-HMAC-SHA256 Credential=ak/20231216/cn-hangzhou/oss/aliyun_v4_request,' +
        'Signature=e21d18daa82167720f9b1047ae7e7f1ce7cb77a31e8203a7d5f4624fa0284afe',
    );
  });
});

it.each([
  ['logs/my file+1.txt', 'logs/my file+1.txt', 'logs/my%20file%2B1.txt'],
  ['logs/my%20file.txt', 'logs/my file.txt', 'logs/my%20file.txt'],
  ['100%.txt', '100%.txt', '100%25.txt'],
])('the path %s is encoded once', (path, decode, encode) => {
  expect(encodeKey(path)).toEqual({ decode, encode });
});

it.each([
  [new File([], 'Photo.JPG'), 'image/jpeg'],
  [new File([], 'job.xyz', { type: 'text/plain' }), 'application/octet-stream'],
  [new Blob([], { type: 'video/mp4' }), 'video/mp4'],
])('a file has the type of its name, data its own', (file, type) => {
  expect(contentTypeOf(file)).toBe(type);
});
