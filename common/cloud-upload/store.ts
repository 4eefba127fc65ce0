import type { StoreCredentials } from './request-signer';

export interface UploadOptions {
  /** By default that of the file's name. */
  contentType?: string;
  contentDisposition?: string;
  contentEncoding?: string;
  /** Limit of the transfer in milliseconds. */
  timeout?: number;
  callback?: {
    /** From 0 to 100. */
    onProgress?(percent: number): void;
    /** The second address opens the file for a while, for uploaders that give one. */
    onSuccess?(url: string, readAddress?: string): void;
    onError?(error: unknown): void;
    /** Takes an operation that ends the transfer. */
    AbortController?(abort: () => void): void;
  };
}

export const StoreType = { OSS: 0, AZURE: 2, S3: 3 } as const;

/** A place in an object store, with credentials for a while. */
export interface UploadConfig extends StoreCredentials {
  /** Of the public addresses. */
  host: string;
  /** A `StoreType`. */
  ossType: number;
  region: string;
  bucket: string;
  /** In front of every object's path. */
  prefixDir: string;
  /** Of the store itself. */
  ossHost: string;
  /** Whether an object may be replaced. */
  overwrite?: boolean;
}

/** Where the stores answer. In the addresses, `{region}` and `{bucket}` stand for those of the configuration. */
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
  /** What the store tells of the object, for the log. */
  details?: object;
  readSize(): Promise<number | undefined>;
  /** An address that opens the object for a while. */
  readAddress(): string;
}
