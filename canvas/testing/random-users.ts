// Many random users, one after the other: `node --import tsx canvas/testing/random-users.ts [users] [steps] [first seed]`.

// The scene graph asks for the navigator when it is imported.
globalThis.navigator ??= { userAgent: 'node' } as Navigator;
const { loadPathGeometryKit } = await import('../kit/path-kit');
const { createTestFonts } = await import('./fonts');
const { runRandomUser } = await import('./random-user');

const [users = 20, steps = 5000, first = 1] = process.argv.slice(2).map(Number);
await loadPathGeometryKit();
const fonts = createTestFonts();
fonts.install();
await fonts.load('HELO ');
// Warnings about the random users' actions are expected.
console.warn = () => {};

const failed = new Map<string, number[]>();
for (let seed = first; seed < first + users; seed++) {
  try {
    runRandomUser({ seed, steps });
  } catch (error) {
    const { message } = error as Error;
    console.log(message, '\n');
    process.exitCode = 1;
    const kind = message.split('\n')[1] ?? '';
    failed.set(kind, [...(failed.get(kind) ?? []), seed]);
  }
}
const count = [...failed.values()].flat().length;
console.log(`${users - count} of ${users} users went back and forth through ${steps} steps each.`);

export {};
