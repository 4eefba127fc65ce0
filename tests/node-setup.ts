// The scene graph asks for the navigator when it is imported.
globalThis.navigator ??= { userAgent: 'node' } as Navigator;
