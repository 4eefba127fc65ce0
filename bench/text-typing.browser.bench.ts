/*
 * Types 20 characters at the end of a long text in a browser and renders after each one. The
 * baseline is a plain script rather than a fixed time, so it slows down along with the computer.
 * Drawing calls are switched off, so the frames count with their script time alone.
 */
import { CanvasDriver } from '@/canvas/testing/driver';
import { FontProvider } from '@/canvas/text/font-provider';
import type { Bench } from './measure';
import { plainScript } from './plain-script';
import { skipDrawing } from './shape-scenes';

const SIGNS = 1000;
const KEYS = 20;
const FRAME_SHARE = 1.8;
const WORDS = 'Zoe & Juergen ab ';
const FONT = { fontFamily: 'Noto', fontSubfamily: 'Regular' };
const FONT_FILE = '/node_modules/@fontsource/noto-sans/files/noto-sans-latin-400-normal.woff';

export const bench: Bench = {
  title: `typing into a text of ${SIGNS} signs, and its frames, against ${FRAME_SHARE} ms of plain script a key`,
  limit: 1,
  rounds: 40,
  async prepare() {
    const fonts = new FontProvider([{ ...FONT, files: [{ url: FONT_FILE }] }], async (url) =>
      (await fetch(url)).arrayBuffer(),
    );
    const uninstall = fonts.install();
    // Loads the font for all characters that are typed later, so that no run waits for a file.
    await fonts.preload([WORDS], { ...FONT, fontSource: 'build-in', isUppercase: false });
    // `repeat` rounds down: 58 times 17 characters make 986.
    const start = WORDS.repeat(SIGNS / WORDS.length).replaceAll('& ', '&\n');
    const driver = new CanvasDriver().load([{ type: 'TEXT', text: start, style: FONT }]);
    const { canvas } = driver;
    await canvas.ready;
    canvas.start();
    skipDrawing(canvas.renderer!);
    canvas.selectAll();
    return {
      baseline: plainScript(KEYS * FRAME_SHARE),
      subject() {
        for (let key = 1; key <= KEYS; key++) {
          const text = start + WORDS.repeat(2).slice(0, key);
          canvas.updateDisplayObjectsAttributes(
            { text, textsFixupAnchor: 'selected' },
            { needRecordOperationLog: false },
          );
          // Inside the loop, so that each key pays for its own frame.
          canvas.render();
        }
      },
      end() {
        driver.destroy();
        uninstall();
      },
    };
  },
};
