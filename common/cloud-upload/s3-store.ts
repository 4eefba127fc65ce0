import { BucketObject } from './bucket';
import { contentTypeOf } from './content-types';
import { encodeKey } from './object-path';
import { RequestSigner, s3Signing } from './request-signer';
import { fillAddress, type ObjectWrite, type StoredObject, type UploadConfig } from './store';

/** Files larger than this are sent in parts. */
const PART_SIZE = 5 * 1024 * 1024;
const READABLE_SECONDS = 1800;

function publicAddress({ host, ossHost, bucket, prefixDir }: UploadConfig, path: string): string {
  const isSharedHost = host === ossHost && !host.startsWith(`${bucket}.`);
  return `${host}/${isSharedHost ? `${bucket}/` : ''}${prefixDir}${path}`;
}

export async function writeToS3(write: ObjectWrite): Promise<StoredObject> {
  const { config, file, path, options, addresses } = write;
  const { encode, decode } = encodeKey(path);
  const signer = new RequestSigner({ scheme: s3Signing, credentials: config, region: 'auto' });
  const object = new BucketObject(fillAddress(addresses.s3, config), config.prefixDir + decode, signer);
  const headers: Record<string, string> = { 'content-type': options.contentType || contentTypeOf(file) };
  if (options.contentDisposition) headers['content-disposition'] = options.contentDisposition;
  if (options.contentEncoding) headers['content-encoding'] = options.contentEncoding;
  const condition: Record<string, string> = config.overwrite === false ? { 'if-none-match': '*' } : {};
  const reply =
    file.size <= PART_SIZE
      ? await handleSingleUpload(object, write, { ...headers, ...condition })
      : await object.putInParts({ ...write, partSize: PART_SIZE, headers, condition });
  return {
    url: `${addresses.protocol}//${publicAddress(config, encode)}`,
    details: { etag: reply.headers.get('etag'), versionId: reply.headers.get('x-amz-version-id') },
    readSize: () => object.readSize(),
    readAddress: () => object.readAddress(READABLE_SECONDS),
  };
}

const ESTIMATE_EVERY = 100;
const MS_PER_MIB = 500;

/** A single request doesn't report its progress, so that is estimated. */
async function handleSingleUpload(
  object: BucketObject,
  { file, signal, onProgress }: ObjectWrite,
  headers: Record<string, string>,
): Promise<Response> {
  const expected = Math.max(1000, (file.size / 1024 ** 2) * MS_PER_MIB);
  const start = Date.now();
  const timer = setInterval(
    () => onProgress(Math.min(95, Math.floor(((Date.now() - start) / expected) * 95))),
    ESTIMATE_EVERY,
  );
  try {
    const reply = await object.put(file, headers, signal);
    onProgress(100);
    return reply;
  } finally {
    clearInterval(timer);
  }
}
