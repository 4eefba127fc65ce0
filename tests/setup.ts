import { vi } from 'vitest';
import { PATIENCE } from './patience';

// The scene graph asks for the navigator when it is imported.
globalThis.navigator ??= { userAgent: 'node' } as Navigator;

// The test runner has a setting for `expect.poll` alone. Looking often, they miss no state that soon passes.
const { waitFor, waitUntil } = vi;
type Options = Parameters<typeof waitFor>[1];
const patiently = (options: Options) => ({
  interval: 5,
  timeout: PATIENCE,
  ...(typeof options === 'number' ? { timeout: options } : options),
});
vi.waitFor = (callback, options) => waitFor(callback, patiently(options));
vi.waitUntil = (callback, options) => waitUntil(callback, patiently(options));
