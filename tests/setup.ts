import { vi } from 'vitest';
import { PATIENCE } from './patience';

// The scene graph asks for the navigator when it is imported.
globalThis.navigator ??= { userAgent: 'node' } as Navigator;

// The test runner has a setting for `expect.poll` alone.
const { waitFor, waitUntil } = vi;
vi.waitFor = (callback, options = PATIENCE) => waitFor(callback, options);
vi.waitUntil = (callback, options = PATIENCE) => waitUntil(callback, options);
