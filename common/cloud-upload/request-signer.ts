import { hmac } from '@noble/hashes/hmac.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { toHex } from '../bytes';
import { encodeStrictly } from './object-path';

/** The signatures of different object stores only differ in these values. */
export interface SigningScheme {
  algorithm: string;
  service: string;
  /** Added before the secret. `terminator` is the end of the credential's scope. */
  secretPrefix: string;
  terminator: string;
  /** The prefix of the store's own headers. */
  vendor: string;
  /** Whether all signed headers have to be named, or only additional ones. */
  namesHeaders: boolean;
  /** The names of the query parameters in a signed address. */
  queryNames: Record<'algorithm' | 'credential' | 'date' | 'expires' | 'token' | 'signature', string>;
}

export const s3Signing: SigningScheme = {
  algorithm: 'AWS4-HMAC-SHA256',
  service: 's3',
  secretPrefix: 'AWS4',
  terminator: 'aws4_request',
  vendor: 'x-amz-',
  namesHeaders: true,
  queryNames: {
    algorithm: 'X-Amz-Algorithm',
    credential: 'X-Amz-Credential',
    date: 'X-Amz-Date',
    expires: 'X-Amz-Expires',
    token: 'X-Amz-Security-Token',
    signature: 'X-Amz-Signature',
  },
};

export const ossSigning: SigningScheme = {
  algorithm: 'OSS4-HMAC-SHA256',
  service: 'oss',
  secretPrefix: 'aliyun_v4',
  terminator: 'aliyun_v4_request',
  vendor: 'x-oss-',
  namesHeaders: false,
  queryNames: {
    algorithm: 'x-oss-signature-version',
    credential: 'x-oss-credential',
    date: 'x-oss-date',
    expires: 'x-oss-expires',
    token: 'x-oss-security-token',
    signature: 'x-oss-signature',
  },
};

export interface StoreCredentials {
  accessKeyId: string;
  accessKeySecret: string;
  stsToken?: string;
}

export interface SignedRequest {
  method: string;
  url: URL;
  headers?: Record<string, string>;
}

export interface SignerOptions {
  scheme: SigningScheme;
  credentials: StoreCredentials;
  region: string;
  /** The path to be signed, if that isn't the address's own. */
  pathOf?: (url: URL) => string;
  now?: () => Date;
}

/** The body isn't signed, as HTTPS protects it, and a phone would need long to hash it. */
const UNSIGNED = 'UNSIGNED-PAYLOAD';

/** Signs requests to an object store. It uses its own hash functions, as the web view has no `crypto.subtle`. */
export class RequestSigner {
  private clockError = 0;

  constructor(private readonly options: SignerOptions) {}

  /** Corrects the time of requests by the store's. The phone's clock may be wrong, and the store would refuse them. */
  setClock(storeTime: Date): void {
    this.clockError = storeTime.getTime() - Date.now();
  }

  /** The headers with which to send the request. */
  sign({ method, url, headers = {} }: SignedRequest): Record<string, string> {
    const { scheme, credentials } = this.options;
    const time = this.timestamp();
    const sent: Record<string, string> = {
      ...headers,
      [`${scheme.vendor}date`]: time,
      [`${scheme.vendor}content-sha256`]: UNSIGNED,
    };
    if (credentials.stsToken) sent[`${scheme.vendor}security-token`] = credentials.stsToken;
    const signed = scheme.namesHeaders
      ? { ...sent, host: url.host }
      : Object.fromEntries(
          Object.entries(sent).filter(([name]) => name.startsWith(scheme.vendor) || name === 'content-type'),
        );
    const signature = this.signatureOf(method, url, signed, time);
    const parts = [
      `Credential=${credentials.accessKeyId}/${this.scope(time)}`,
      ...(scheme.namesHeaders ? [`SignedHeaders=${Object.keys(signed).sort().join(';')}`] : []),
      `Signature=${signature}`,
    ];
    return { ...sent, authorization: `${scheme.algorithm} ${parts.join(',')}` };
  }

  /** An address with which anybody can read the object for a limited time. */
  presign(address: URL, seconds: number): string {
    const { scheme, credentials } = this.options;
    const { queryNames: names } = scheme;
    const url = new URL(address);
    const time = this.timestamp();
    url.searchParams.set(names.algorithm, scheme.algorithm);
    url.searchParams.set(names.credential, `${credentials.accessKeyId}/${this.scope(time)}`);
    url.searchParams.set(names.date, time);
    url.searchParams.set(names.expires, String(seconds));
    if (credentials.stsToken) url.searchParams.set(names.token, credentials.stsToken);
    if (scheme.namesHeaders) url.searchParams.set('X-Amz-SignedHeaders', 'host');
    const signed: Record<string, string> = scheme.namesHeaders ? { host: url.host } : {};
    url.searchParams.set(names.signature, this.signatureOf('GET', url, signed, time));
    return url.href;
  }

  private timestamp(): string {
    const { now = () => new Date(Date.now() + this.clockError) } = this.options;
    return now()
      .toISOString()
      .replace(/[-:]|\.\d+/g, '');
  }

  private scope(time: string): string {
    const { region, scheme } = this.options;
    return [time.slice(0, 8), region, scheme.service, scheme.terminator].join('/');
  }

  private signatureOf(method: string, url: URL, headers: Record<string, string>, time: string): string {
    const { scheme, credentials, pathOf = ({ pathname }) => pathname } = this.options;
    const names = Object.keys(headers).sort();
    const request = [
      method,
      pathOf(url),
      this.canonicalQuery(url),
      ...names.map((name) => `${name}:${headers[name]!.trim()}`),
      '',
      scheme.namesHeaders ? names.join(';') : '',
      UNSIGNED,
    ].join('\n');
    const scope = this.scope(time);
    const text = [scheme.algorithm, time, scope, toHex(sha256(bytes(request)))].join('\n');
    const key = scope
      .split('/')
      .reduce((last, part) => mac(last, part), bytes(scheme.secretPrefix + credentials.accessKeySecret));
    return toHex(mac(key, text));
  }

  private canonicalQuery({ searchParams }: URL): string {
    return [...searchParams]
      .map(([name, value]) => [encodeStrictly(name), encodeStrictly(value)] as const)
      .sort(([a], [b]) => (a < b ? -1 : 1))
      .map(([name, value]) => (value || this.options.scheme.namesHeaders ? `${name}=${value}` : name))
      .join('&');
  }
}

const encoder = new TextEncoder();
const bytes = (text: string) => encoder.encode(text);
const mac = (key: Uint8Array, text: string) => hmac(sha256, key, bytes(text));
