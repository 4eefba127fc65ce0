import { X509Certificate } from 'node:crypto';
import { createSecureContext } from 'node:tls';
import { expect, test, vi } from 'vitest';
import { makeCertificate } from './certificate';

test('a certificate of any length can be used', () => {
  for (let count = 0; count < 12; count++) {
    const addresses = Array.from({ length: count }, (_, index) => `127.0.0.${index + 1}`);
    // A signature's length varies, so one certificate of each size would not show a line that ends too late.
    for (let round = 0; round < 20; round++)
      expect(() => createSecureContext(makeCertificate(addresses))).not.toThrow();
  }
});

test('a certificate of New Year is valid where it is still the old year', () => {
  vi.useFakeTimers({ now: new Date(2027, 0, 1) });
  const { validFrom } = new X509Certificate(makeCertificate([]).cert);
  vi.useRealTimers();
  expect(new Date(validFrom).getTime()).toBeLessThan(new Date(2026, 11, 31).getTime());
});
