import type { StoreCredentials } from './request-signer';

export interface UploadOptions {
  /** By default the type is found by the file's name. */
  contentType?: string;
  contentDisposition?: string;
  contentEncoding?: string;
  /** In milliseconds, for the whole transfer. */
  timeout?: number;
  callback?: {
    /** From 0 to 100. */
    onProgress?(percent: number): void;
    /** `readAddress` can be used to read the file for a limited time. Only some uploaders provide it. */
    onSuccess?(url: string, readAddress?: string): void;
    onError?(error: unknown): void;
    /** Receives a function that cancels the transfer. */
    AbortController?(abort: () => void): void;
  };
}

export const StoreType = { OSS: 0, AZURE: 2, S3: 3 } as const;

/** A place in an object store, with credentials that expire. */
export interface UploadConfig extends StoreCredentials {
  /** The host in the file's public address. */
  host: string;
  /** A `StoreType`. */
  ossType: number;
  region: string;
  bucket: string;
  /** The prefix of every object's path. */
  prefixDir: string;
  /** The host of the store itself. */
  ossHost: string;
  /** Whether an object may be replaced. */
  overwrite?: boolean;
}

/** The addresses of the stores. `{region}` and `{bucket}` are replaced by those of the configuration. */
export interface StoreAddresses {
  protocol: string;
  oss: string;
  s3: string;
}

export function fillAddress(address: string, { region, bucket }: UploadConfig): string {
  return address.replace('{region}', region).replace('{bucket}', bucket);
}

export interface ObjectWrite {
  config: UploadConfig;
  file: Blob;
  path: string;
  options: UploadOptions;
  addresses: StoreAddresses;
  signal: AbortSignal;
  /** From 0 to 100. */
  onProgress(percent: number): void;
}

export interface StoredObject {
  url: string;
  /** Information from the store about the object, for the log. */
  details?: object;
  readSize(): Promise<number | undefined>;
  /** An address with which the object can be read for a limited time. */
  readAddress(): string;
}
