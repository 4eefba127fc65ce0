/*
 * Types 20 characters at the end of a long text in Node and compares that with a fixed allowance
 * of 8 ms a key. The fonts are installed and loaded before the text is made.
 */
import type { Bench } from './measure';

// The scene graph asks for it when it is imported.
globalThis.navigator ??= { userAgent: 'node' } as Navigator;

const SIGNS = 1000;
const KEYS = 20;
const FRAME_SHARE = 8;
const WORDS = 'Zoë & Jürgen 一 ';

export const bench: Bench = {
  title: `typing into a text of ${SIGNS} signs against ${FRAME_SHARE} ms a key`,
  limit: 1,
  async prepare() {
    // Imported here, as static imports would run before the assignment to `navigator` above.
    const { CanvasDriver } = await import('@/canvas/testing/driver');
    const { createTestFonts } = await import('@/canvas/testing/fonts');
    const fonts = createTestFonts();
    const uninstall = fonts.install();
    await fonts.load(WORDS);
    // `repeat` rounds down: 66 times 15 characters make 990. Each "&" then ends a line, at the
    // same length.
    const start = WORDS.repeat(SIGNS / WORDS.length).replaceAll('& ', '&\n');
    const driver = new CanvasDriver().load([{ type: 'TEXT', text: start, style: { fontFamily: 'Noto' } }]);
    const { canvas } = driver;
    canvas.selectAll();
    return {
      baseline() {
        // Spins for 20 times 8, so 160 ms.
        const end = performance.now() + KEYS * FRAME_SHARE;
        while (performance.now() < end);
      },
      subject() {
        for (let key = 1; key <= KEYS; key++) {
          // Key 3 appends "Zoë". Each run starts from the same text again.
          const text = start + WORDS.repeat(2).slice(0, key);
          canvas.updateDisplayObjectsAttributes(
            { text, textsFixupAnchor: 'selected' },
            { needRecordOperationLog: false },
          );
        }
      },
      end() {
        driver.destroy();
        uninstall();
      },
    };
  },
};
