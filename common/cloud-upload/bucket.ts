import { createTaggedLogger } from '../log';
import { encodeStrictly } from './object-path';
import type { RequestSigner } from './request-signer';
import { askStore, readStoredSize, StoreError, splitFile } from './store-request';

const logger = createTaggedLogger('[upload]');

type Headers = Record<string, string>;

interface BucketRequest {
  query?: string;
  headers?: Headers;
  body?: Blob | string;
  signal?: AbortSignal;
}

export interface PartedUpload {
  file: Blob;
  partSize: number;
  /** Headers that are stored with the object. */
  headers: Headers;
  /** Conditions under which the store accepts the object. They are checked when the upload is completed. */
  condition: Headers;
  signal: AbortSignal;
  onProgress(percent: number): void;
}

/** One object in a bucket that speaks the S3 protocol. */
export class BucketObject {
  private readonly url: URL;

  constructor(
    bucketAddress: string,
    key: string,
    private readonly signer: RequestSigner,
  ) {
    this.url = new URL(`${bucketAddress}/${key.split('/').map(encodeStrictly).join('/')}`);
  }

  put(content: Blob, headers: Headers, signal: AbortSignal): Promise<Response> {
    // A slice has no type. Otherwise the browser would add a content type that isn't part of the signature.
    return this.send('PUT', { headers, body: content.slice(), signal });
  }

  async putInParts(upload: PartedUpload): Promise<Response> {
    const { file, partSize, signal, headers, condition, onProgress } = upload;
    const created = await this.send('POST', { query: 'uploads', headers, signal });
    const [, uploadId] = /<UploadId>(.*?)<\/UploadId>/.exec(await created.text()) ?? [];
    if (!uploadId) throw new Error('Failed to create multipart upload');
    const query = `uploadId=${encodeURIComponent(uploadId)}`;
    try {
      let parts = '';
      for (const { number, content, percent } of splitFile(file, partSize)) {
        const reply = await this.send('PUT', {
          query: `partNumber=${number}&${query}`,
          body: content,
          signal,
        });
        const tag = reply.headers.get('etag');
        if (!tag) throw new Error(`Failed to upload part ${number}: no result from S3 client`);
        parts += `<Part><PartNumber>${number}</PartNumber><ETag>${tag}</ETag></Part>`;
        onProgress(percent);
      }
      return await this.complete(query, parts, { headers: condition, signal });
    } catch (error) {
      // Sent without the signal: after the user has cancelled, the store still has to be told to delete the parts.
      await this.send('DELETE', { query }).catch((failure) =>
        logger.warn('the parts stay at the store', failure),
      );
      throw error;
    }
  }

  readSize(): Promise<number | undefined> {
    return readStoredSize(this.url, { headers: this.signer.sign({ method: 'HEAD', url: this.url }) });
  }

  readAddress(seconds: number): string {
    return this.signer.presign(this.url, seconds);
  }

  private async complete(query: string, parts: string, request: BucketRequest): Promise<Response> {
    const reply = await this.send('POST', {
      ...request,
      query,
      headers: { ...request.headers, 'content-type': 'application/xml' },
      body: `<CompleteMultipartUpload>${parts}</CompleteMultipartUpload>`,
    });
    // The store may answer with a success status before it is finished. A later failure is then only in the body.
    const [, failure] = /<Error>.*?<Code>(.*?)<\/Code>/s.exec(await reply.text()) ?? [];
    if (failure) throw new Error(`Failed to complete multipart upload: ${failure}`);
    return reply;
  }

  private async send(
    method: string,
    { query = '', headers, body, signal }: BucketRequest,
  ): Promise<Response> {
    const url = new URL(this.url);
    url.search = query;
    const ask = () =>
      askStore(url, { method, headers: this.signer.sign({ method, url, headers }), body, signal });
    try {
      return await ask();
    } catch (error) {
      if (!(error instanceof StoreError) || !error.storeTime) throw error;
      this.signer.setClock(error.storeTime);
      return ask();
    }
  }
}
