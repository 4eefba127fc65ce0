import { generateKeyPairSync, randomBytes, sign } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

export interface Certificate {
  key: string;
  cert: string;
}

const TAG = {
  integer: 0x02,
  bits: 0x03,
  octets: 0x04,
  object: 0x06,
  text: 0x0c,
  time: 0x18,
  sequence: 0x30,
  set: 0x31,
  /** Context tags of a certificate: its version, its extensions, and an address among its names. */
  version: 0xa0,
  extensions: 0xa3,
  address: 0x87,
};

/** One value in DER. */
function der(tag: number, ...parts: Uint8Array[]): Buffer {
  const content = Buffer.concat(parts);
  const size = content.length;
  const length = size < 0x80 ? [size] : size < 0x100 ? [0x81, size] : [0x82, size >> 8, size & 0xff];
  return Buffer.concat([Buffer.from([tag, ...length]), content]);
}

const object = (hex: string) => der(TAG.object, Buffer.from(hex, 'hex'));
const ECDSA_WITH_SHA256 = der(TAG.sequence, object('2a8648ce3d040302'));
const COMMON_NAME = object('550403');
const ALTERNATIVE_NAMES = object('551d11');

function time(year: number): Buffer {
  return der(TAG.time, Buffer.from(`${year}0101000000Z`));
}

/** A certificate that the machines at these addresses sign themselves. */
export function makeCertificate(addresses: readonly string[]): Certificate {
  const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const name = der(
    TAG.sequence,
    der(TAG.set, der(TAG.sequence, COMMON_NAME, der(TAG.text, Buffer.from('Simulated machines')))),
  );
  const names = addresses.map((address) => der(TAG.address, Buffer.from(address.split('.').map(Number))));
  const year = new Date().getFullYear();
  const content = der(
    TAG.sequence,
    der(TAG.version, der(TAG.integer, Buffer.from([2]))),
    der(TAG.integer, Buffer.from([1]), randomBytes(8)),
    ECDSA_WITH_SHA256,
    name,
    // On New Year's Day it is still the old year elsewhere, and on a phone whose clock is behind.
    der(TAG.sequence, time(year - 1), time(year + 10)),
    name,
    publicKey.export({ type: 'spki', format: 'der' }),
    der(
      TAG.extensions,
      der(TAG.sequence, der(TAG.sequence, ALTERNATIVE_NAMES, der(TAG.octets, der(TAG.sequence, ...names)))),
    ),
  );
  const signature = der(TAG.bits, Buffer.from([0]), sign('sha256', content, privateKey));
  const base64 = der(TAG.sequence, content, ECDSA_WITH_SHA256, signature).toString('base64');
  return {
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }) as string,
    cert: `-----BEGIN CERTIFICATE-----\n${base64.replace(/.{1,64}/g, '$&\n')}-----END CERTIFICATE-----\n`,
  };
}

/** The certificate of the last start, so that the user has to make his browser trust the machines only once. */
export function keepCertificate(file: string, addresses: readonly string[]): Certificate {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    const certificate = makeCertificate(addresses);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, JSON.stringify(certificate), { mode: 0o600 });
    return certificate;
  }
}
