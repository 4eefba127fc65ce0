import { contentTypeOf } from './content-types';
import { encodeKey } from './object-path';
import type { ObjectWrite, StoredObject } from './store';
import { askStore, readStoredSize, splitFile } from './store-request';

/** Files larger than this are sent in blocks. */
const BLOCK_SIZE = 1024 * 1024;

export async function writeToAzure(write: ObjectWrite): Promise<StoredObject> {
  const { config, file, path, options, addresses, signal, onProgress } = write;
  const place = `${config.bucket}/${config.prefixDir}${encodeKey(path).encode}`;
  // The token in the configuration is a query string that is already signed.
  const address = `${addresses.protocol}//${config.ossHost}/${place}?${config.stsToken}`;
  const headers: Record<string, string> = {
    'x-ms-blob-content-type': options.contentType || contentTypeOf(file),
  };
  if (options.contentDisposition) headers['x-ms-blob-content-disposition'] = options.contentDisposition;
  if (options.contentEncoding) headers['x-ms-blob-content-encoding'] = options.contentEncoding;
  if (config.overwrite === false) headers['if-none-match'] = '*';
  const put = (query: string, body: Blob | string, sent?: Record<string, string>) =>
    askStore(address + query, { method: 'PUT', headers: sent, body, signal });

  if (file.size <= BLOCK_SIZE) {
    await put('', file, { ...headers, 'x-ms-blob-type': 'BlockBlob' });
    onProgress(file.size ? 100 : 0);
  } else {
    let list = '';
    for (const { number, content, percent } of splitFile(file, BLOCK_SIZE)) {
      // Azure requires all block ids of a file to have the same length.
      const id = btoa(String(number).padStart(6, '0'));
      await put(`&comp=block&blockid=${encodeURIComponent(id)}`, content);
      list += `<Latest>${id}</Latest>`;
      onProgress(percent);
    }
    await put(
      '&comp=blocklist',
      `<?xml version="1.0" encoding="utf-8"?><BlockList>${list}</BlockList>`,
      headers,
    );
  }
  return {
    url: `${addresses.protocol}//${config.host}/${place}`,
    readSize: () => readStoredSize(address),
    readAddress: () => address,
  };
}
