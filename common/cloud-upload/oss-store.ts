import { BucketObject } from './bucket';
import { encodeKey } from './object-path';
import { ossSigning, RequestSigner } from './request-signer';
import { fillAddress, type ObjectWrite, type StoredObject } from './store';

const PART_SIZE = 1024 * 1024;
const READABLE_SECONDS = 1800;

export async function writeToOss(write: ObjectWrite): Promise<StoredObject> {
  const { config, file, path, options, addresses, signal, onProgress } = write;
  const { encode, decode } = encodeKey(path);
  const signer = new RequestSigner({
    scheme: ossSigning,
    credentials: config,
    region: config.region.replace(/^oss-/, ''),
    // The bucket is part of the host name, but the signature needs it in the path.
    pathOf: ({ pathname }) => `/${config.bucket}${pathname}`,
  });
  const object = new BucketObject(fillAddress(addresses.oss, config), config.prefixDir + decode, signer);
  const condition = { 'x-oss-forbid-overwrite': String(config.overwrite !== true) };
  const headers: Record<string, string> = { ...condition };
  if (options.contentType) headers['content-type'] = options.contentType;
  if (options.contentDisposition) headers['content-disposition'] = options.contentDisposition;
  if (options.contentEncoding) headers['content-encoding'] = options.contentEncoding;
  if (file.size <= PART_SIZE) {
    await object.put(file, headers, signal);
    onProgress(100);
  } else {
    await object.putInParts({ ...write, partSize: PART_SIZE, headers, condition });
  }
  return {
    url: `${addresses.protocol}//${config.host}/${config.prefixDir}${encode}`,
    readSize: () => object.readSize(),
    readAddress: () => object.readAddress(READABLE_SECONDS),
  };
}
