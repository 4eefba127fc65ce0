/*
 * Checks texts that are drawn sign by sign from font glyphs: how they split, scale, align, save
 * and weld into one outline, and what they show while a font is absent. Simple cases build a
 * display with show and change it with parseJSON, while cases about jobs, undo and copying go
 * through a CanvasDriver. Fresh test fonts are installed before each test and taken away after it.
 * Welding and font loading usually finish later, so tests wait with asyncRenderComputeTask or
 * vi.waitFor before they look at the signs.
 */
import { readFileSync } from 'node:fs';
import { Container } from 'pixi.js';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { TextDisplay } from '../displays/text/text-display';
import { BoolComputeService } from '../geometry/bool-op';
import { pathArea } from '../geometry/path-area';
import { TextLayout } from '../index';
import { loadPathGeometryKit } from '../kit/path-kit';
import type { DisplayPatch } from '../vocab/display-json';
import { CanvasDriver } from './driver';
import { createTestFonts } from './fonts';

/**
 * The font of a text unless its record names another. A style given to show is spread over this
 * one, so a test can change a single field.
 */
const style = { fontFamily: 'Noto', fontSubfamily: 'Regular' };
/** Rounded, as records have ten decimals, and results that are computed from them a few less. */
const plain = <T>(value: T): T =>
  JSON.parse(
    JSON.stringify(value, (_key, item) => (typeof item === 'number' ? Number(item.toFixed(8)) : item)),
  );

let fonts: ReturnType<typeof createTestFonts>;
let uninstall: () => void;

// Fonts have to be installed and loaded before a display is made, as a text that finds its glyphs
// at once can be checked without waiting.
beforeEach(async () => {
  fonts = createTestFonts();
  uninstall = fonts.install();
  await fonts.load('Aé 一\u{1f192}q\u0303');
});
afterEach(() => uninstall());

/**
 * Puts the text into a container of its own, because toJSON and the other measurements are taken
 * relative to a parent. A record without a style is fine, as spreading undefined adds nothing.
 */
function show(record: DisplayPatch): TextDisplay {
  return new Container().addChild(
    new TextDisplay({ ...record, style: { ...style, ...(record.style as object) } }),
  );
}

const signsOf = (text: TextDisplay) => text.computedSVG.map(({ sign }) => sign);

describe('a text', () => {
  it('shows what a reader takes for one sign as one, and names those that the font lacks', () => {
    const text = show({ text: 'A e\u0301\r\n\u{1f192}\u{13000}q\u0303' });
    expect(signsOf(text)).toEqual(['A', ' ', 'e\u0301', '\u{1f192}', 'q\u0303']);
    expect(text.missingSigns).toEqual(['\u{13000}']);
    expect(text.lines).toHaveLength(2);
  });

  it.each(['ที่', 'हिन्दी', 'שָׁלוֹם', 'مُحَمَّد', 'می\u200cخواهم'])(
    'lacks no letter of %s, whose vowel signs have glyphs of their own, though not in every older design',
    (text) => {
      const { glyphData, ...font } = show({ text: 'A' }).fontData!;
      const letters = Array.from(new Intl.Segmenter().segment(text), ({ segment }) => segment);
      for (const signs of [[...text.replace('\u200c', '')], letters]) {
        const fontData = {
          ...font,
          glyphData: Object.fromEntries(signs.map((sign) => [sign, glyphData!.A])),
        };
        expect(signsOf(show({ text, fontData }))).toEqual(signs);
      }
    },
  );

  it('asks the host, which knows only the entry of the library, for its font', () => {
    const { glyphData, ...font } = show({ text: 'A' }).fontData!;
    // The answer has a glyph for B and none for A, though the text above got its A from the
    // installed fonts. Only B may appear, which shows that the glyphs come from what measureText
    // returns.
    vi.spyOn(TextLayout, 'measureText').mockReturnValue({ ...font, glyphData: { B: glyphData!.A! } });
    expect(signsOf(show({ text: 'AB' }))).toEqual(['B']);
  });

  it('shows the others when a damaged font has lost one letter', async () => {
    const { parse } = await import('opentype.js/dist/opentype.mjs');
    const path = '../../node_modules/@fontsource/noto-sans/files/noto-sans-latin-400-normal.woff';
    const letter = parse(new Uint8Array(readFileSync(new URL(path, import.meta.url))).buffer).charToGlyph(
      'B',
    );
    // One parsed glyph is enough to reach the prototype that glyphs share, so the spy also catches
    // the outlines that the text asks for. It throws only once: B comes first in 'BA' and is lost,
    // while A is drawn as usual.
    const getPath = vi.spyOn(Object.getPrototypeOf(letter), 'getPath');
    getPath.mockImplementationOnce(() => {
      throw new Error('Bad flags.');
    });
    const text = show({ text: 'BA' });
    expect(signsOf(text)).toEqual(['A']);
    expect(text.missingSigns).toEqual(['B']);
  });

  it('has no holes where its letters overlap, though the font draws one of them backwards', () => {
    const { glyphData, ...font } = show({ text: 'A' }).fontData!;
    // Both squares are 9 wide but advance by 8, so they overlap in a strip of 1 by 9, and their
    // outlines run in opposite directions. The union is 8 + 9 = 17 wide, an area of 153. If the
    // directions cancelled each other in the strip, it would be a hole and leave 144.
    const square = (dPath: string) => ({ ...glyphData!.A!, dPath, advanceWidth: 8 });
    const squares = { a: square('M0 0H9V-9H0Z'), b: square('M0 0V-9H9V0Z') };
    const text = show({ text: 'ab', fontData: { ...font, glyphData: squares } });
    expect(pathArea(text.toPathData().toString())).toBeCloseTo(17 * 9);
  });

  it('keeps the displays of signs that stay', () => {
    const text = show({ text: 'ABBA' });
    const before = [...text.computedSVG];
    text.parseJSON({ text: 'ABCBA' });
    expect(signsOf(text).join('')).toBe('ABCBA');
    // Compares the displays as objects. Four of the five signs must be the old ones, and just C is
    // new. The children must also follow the order of the signs, or C would be drawn in the wrong
    // place in the list.
    expect(text.computedSVG.filter((sign) => !before.includes(sign))).toHaveLength(1);
    expect(text.children).toEqual(text.computedSVG);
  });

  // Each row has a patch, then the font size and horizontal scale expected of a text that starts
  // with size 72 and scale 2 by 1. The size follows the vertical scale: 2 gives 72 * 2 = 144,
  // whatever fontSize says. A fontSize of 36 halves both scales, so x goes from 2 to 1 and the
  // text stays twice as wide as normal.
  it.each([
    ['a scale wins over a font size', { scale: { x: 1, y: 2 }, style: { fontSize: 10 } }, 144, 1],
    ['a font size keeps the stretch', { style: { fontSize: 36 } }, 36, 1],
    ['no size at all is still one', { style: { fontSize: 0 } }, 0, 0],
    ['what is no number changes nothing', { style: { fontSize: NaN, letterSpacing: NaN } }, 72, 2],
    ['an empty field changes nothing', { style: { fontSize: '', letterSpacing: null } }, 72, 2],
  ])('%s', (_name, patch, fontSize, scaleX) => {
    const text = show({ text: 'A', scale: { x: 2, y: 1 } });
    text.parseJSON(patch);
    expect(text.style.fontSize).toBeCloseTo(fontSize);
    expect(text.scale.x).toBeCloseTo(scaleX);
    // Holds for the size of 0 as well: toBeCloseTo accepts a tiny number there, but the scale and
    // width must stay above zero.
    expect(text.scale.y).toBeGreaterThan(0);
    expect(text.getLocalBounds().width).toBeGreaterThan(0);
  });

  it('shows capitals and keeps what was entered', () => {
    const text = show({ text: 'aé', style: { isUppercase: true } });
    expect(signsOf(text)).toEqual(['A', 'É']);
    expect(text.toJSON(text.parent!).text).toBe('aé');
  });

  it('grows from where it is aligned', () => {
    const text = show({ text: 'AAA', style: { align: 'right' }, angle: 90 });
    // At 90 degrees the line of text runs down the page, so its right end lies at y plus width.
    // When three more letters are added, y has to shrink by as much as the width grows.
    const rightEnd = () => text.getPointToRelativeElement(text.parent!).y + text.toJSON(text.parent!).width;
    const before = rightEnd();
    text.parseJSON({ text: 'AAAAAA' });
    text.applyTextAnchorFixup();
    expect(rightEnd()).toBeCloseTo(before);
  });

  it('is the same after save and load, also without its font', () => {
    const text = show({ text: 'Aé\n一', style: { curveY: 12, fontSize: 48 }, x: 3, y: 4 });
    const saved = JSON.parse(JSON.stringify(text.toJSON(text.parent!)));
    // From here on the glyphs have to come from the saved record. afterEach calls uninstall once
    // more, so a second call must do no harm.
    uninstall();
    const loaded = new Container().addChild(new TextDisplay(saved));
    loaded.placeAt(saved, loaded.parent!);
    expect(plain(loaded.toJSON(loaded.parent!))).toEqual(plain(saved));
  });
});

describe('a welded text', () => {
  // Runs after the outer beforeEach. Uniting outlines needs the path kit, and returning the
  // promise makes each test wait for it.
  beforeEach(() => loadPathGeometryKit());

  it('becomes one outline, and its signs again', async () => {
    // The negative spacing pushes the letters into each other. United, they have fewer contours
    // than the same two letters apart; letters that don't touch would keep all of theirs, and the
    // comparison would prove nothing.
    const text = show({ text: 'AA', style: { letterSpacing: -3, isWeld: true } });
    expect(text.canWeld).toBe(false);
    await text.asyncRenderComputeTask();
    expect(text.computedSVG).toHaveLength(1);
    const apart = show({ text: 'AA', style: { letterSpacing: -3 } });
    expect(text.toPathData().toPathInfo().contours).toBeLessThan(apart.toPathData().toPathInfo().contours);
    text.parseJSON({ style: { isWeld: false } });
    expect(signsOf(text)).toEqual(['A', 'A']);
    // The signs may have been hidden behind the outline, so it is not enough that they are back in
    // the list.
    expect(text.computedSVG.every(({ renderable }) => renderable)).toBe(true);
  });

  it('keeps its holes open in a job', async () => {
    const { canvas } = new CanvasDriver().load([]);
    const areaOf = async (isWeld: boolean) => {
      const record = {
        type: 'TEXT',
        text: 'oeoe',
        style: { ...style, letterSpacing: -3, isWeld },
        x: 20,
        y: 30,
      };
      const texts = canvas.addDisplayToContainerByJSON([{ ...record, isFill: true }]);
      // The ids restrict the job to the text just added, since the welded one is still on the
      // canvas when the second is measured.
      const [data] = await canvas.getCanvasData({ vectorAsNoFill: true, ids: texts.map(({ id }) => id) });
      return pathArea(data!.path!, data!.fillRule);
    };
    // Both texts cover the same ground, to within 0.05. An o or e whose hole was filled by the
    // union would make the welded area larger.
    expect(await areaOf(true)).toBeCloseTo(await areaOf(false), 1);
    canvas.destroy();
  });

  it('shows the newest text, however late an older outline arrives', async () => {
    const text = show({ text: 'A', style: { isWeld: true } });
    // The change comes while the union for 'A' may still be running. If that result won, the
    // outline would be as wide as one letter while the bounds span three.
    text.parseJSON({ text: 'AéA' });
    await text.asyncRenderComputeTask();
    expect(text.computedSVG[0]!.getLocalBounds().width).toBeCloseTo(text.getLocalBounds().width, 1);
  });

  it('is ready for all that wait for it', async () => {
    const { bool } = BoolComputeService.prototype;
    // Each union still gives its real result but takes 10 ms longer, so that both calls below are
    // made while it is running.
    const union = vi.spyOn(BoolComputeService.prototype, 'bool').mockImplementation((operation) => {
      const task = bool(operation);
      return { ...task, runTask: () => sleep(10).then(task.runTask) };
    });
    const text = show({ text: 'AA', style: { letterSpacing: -3, isWeld: true } });
    const job = text.asyncRenderComputeTask();
    const thumbnail = text.asyncRenderComputeTask();
    // Only the first caller has been waited for at this point. It must find one outline, not two
    // signs, although a second caller has asked for the same work in the meantime.
    await job;
    expect(text.computedSVG).toHaveLength(1);
    await thumbnail;
    union.mockRestore();
  });

  it('shows its signs when they cannot be united, not the outline of an older text', async () => {
    const text = show({ text: 'A', style: { isWeld: true } });
    // An outline of 'A' has to exist first, as it is what could wrongly remain. The failed union
    // must not reach the caller either: the second asyncRenderComputeTask resolves, and the sign
    // itself is compared because an old outline would also be a single entry.
    await text.asyncRenderComputeTask();
    const union = vi.spyOn(BoolComputeService.prototype, 'bool').mockReturnValue({
      runTask: () => Promise.reject(new Error('no union')),
      cancelTask: () => {},
    });
    text.parseJSON({ text: 'é' });
    await text.asyncRenderComputeTask();
    expect(signsOf(text)).toEqual(['é']);
    union.mockRestore();
  });

  it('of single-line letters joins them without a union', () => {
    const text = show({ text: 'AA', style: { fontFamily: 'Stroke' } });
    expect(text.missingSigns).toEqual([]);
    // Has to be set before isWeld. The outline is then there as soon as parseJSON returns, and the
    // test needs no wait.
    text._weldMode = 'sync';
    text.parseJSON({ style: { isWeld: true } });
    const [outline] = text.computedSVG;
    // Two contours from each A, so nothing was merged or dropped. Lines enclose no area, which is
    // why the outline must not be filled.
    expect(outline!.toPathData().toPathInfo().contours).toBe(4);
    expect(outline!.enableFill).toBe(false);
  });

  it('keeps letters that are mere lines, also on a phone that lacks their font', async () => {
    const { glyphData, ...font } = show({ text: 'A' }).fontData!;
    // Goes up 9 and back down the same way, so it encloses nothing and a union would lose it. The
    // text therefore stays two signs. The family can't be found, which leaves the glyphs given in
    // fontData as the only source.
    const l = { ...glyphData!.A!, dPath: 'M0 0V-9V0Z' };
    const fontData = { ...font, glyphData: { ...glyphData, l } };
    const text = show({ text: 'Al', fontData, style: { fontFamily: 'Lost', isWeld: true } });
    await text.asyncRenderComputeTask();
    expect(signsOf(text)).toEqual(['A', 'l']);
  });
});

// The family names decide what the test fonts do: 'Late' arrives after letGo, and 'Lost' is not
// found at all.
describe('a font', () => {
  it('that is nowhere leaves the text in the design', () => {
    const driver = new CanvasDriver().load([{ type: 'TEXT', text: 'A', style: { fontFamily: 'Lost' } }]);
    const [text] = driver.canvas.getViewportDisplayObjects() as TextDisplay[];
    // A missing font alone must not make the text invalid, or it could drop out of the design. Its
    // record keeps the text and has null for fontData.
    expect([text!.isFontMissing, text!.isVaild()]).toEqual([true, true]);
    expect(driver.records()[0]).toMatchObject({ text: 'A', fontData: null });
    driver.destroy();
  });

  it('that lacks all letters of a text hides it, but the text survives a job, undo, an edit and copying', async () => {
    await fonts.load('中', 'Stroke');
    const driver = new CanvasDriver().load([{ type: 'TEXT', id: 'text', text: '中', style }]);
    const { canvas } = driver;
    canvas.selectAll();
    canvas.updateSelectedAttributes({ style: { fontFamily: 'Stroke' } });
    canvas.translateSelected({ deltaX: 5 });
    // Takes back the move but not the font, so the text is still hidden. The job then gets an
    // empty list and does not fail.
    canvas.undo();
    expect(await canvas.getCanvasData({ imageData: false })).toEqual([]);
    canvas.updateSubEditMode('TEXT_EDIT', { target: 'text' });
    canvas.onEsc();
    const { canvas: opened } = new CanvasDriver();
    opened.importCanvasProjectJSON(plain(canvas.exportCanvasProjectJSON()));
    // The second canvas pastes its own content, so it holds the loaded text and a copy. Both must
    // show their sign again once they get a font that has it.
    opened.importCopyPasteData(opened.exportCanvasJSON());
    opened.selectAll();
    opened.updateSelectedAttributes({ style: { fontFamily: 'Noto' } });
    expect((opened.selected as TextDisplay[]).map(signsOf)).toEqual([['中'], ['中']]);
    driver.destroy();
    opened.destroy();
  });

  it('that loads late puts the text where it was to be, and redo does too', async () => {
    const driver = new CanvasDriver().load([]);
    const { canvas } = driver;
    const record = { type: 'TEXT', text: 'A', style: { ...style, fontFamily: 'Late' }, x: 20, y: 30 };
    const [text] = canvas.addDisplayToContainerByJSON([record]) as TextDisplay[];
    // The step is recorded while the text has no signs. Redo must still lead to the same records
    // as after the font arrived.
    canvas.recordOperationLog([text!]);
    expect(text!.computedSVG).toEqual([]);
    fonts.letGo();
    await vi.waitFor(() => expect(signsOf(text!)).toEqual(['A']));
    const before = plain(driver.records());
    expect(before[0]).toMatchObject({ x: 20, y: 30 });
    canvas.undo();
    canvas.redo();
    expect(plain(driver.records())).toEqual(before);
    driver.destroy();
  });

  it('that loads late is waited for by a job, and a font that can’t be found fails the job', async () => {
    const { canvas } = new CanvasDriver().load([]);
    const text = (fontFamily: string, x: number) =>
      canvas.addDisplayToContainerByJSON([
        { type: 'TEXT', id: fontFamily, text: 'A', style: { ...style, fontFamily }, x, y: 30 },
      ]);
    text('Late', 20);
    // Not awaited yet, because the job can end only after letGo. The pattern below asks for at
    // least 20 characters after the M, so an empty outline does not pass.
    const reading = canvas.getCanvasData({ imageData: false });
    fonts.letGo();
    expect(await reading).toMatchObject([{ id: 'Late', path: expect.stringMatching(/^M.{20}/) }]);
    text('Far', 40);
    await fonts.load('A', 'Far');
    expect(await canvas.getCanvasData({ imageData: false })).toMatchObject([{ id: 'Late' }, { id: 'Far' }]);
    // One text without a font fails the whole job, even though the other two could be read.
    text('Lost', 60);
    await expect(canvas.getCanvasData({ imageData: false })).rejects.toThrow('font');
    canvas.destroy();
  });

  it('that never loads does not delay a job forever', async () => {
    const own = createTestFonts();
    // This uninstall hides the outer one, which afterEach still calls. The inner fonts are thus
    // removed first and the outer ones last.
    const uninstall = own.install();
    const { canvas } = new CanvasDriver().load([{ type: 'TEXT', text: 'A', style: { fontFamily: 'Late' } }]);
    vi.useFakeTimers();
    // The fake clock must be running before the job sets its time limit. The catch is attached at
    // once, so that the failure becomes a text and not an unhandled rejection while the clock
    // advances.
    const failure = canvas.getCanvasData({ imageData: false }).catch(String);
    await vi.advanceTimersByTimeAsync(60_000);
    vi.useRealTimers();
    // A job that has failed wins the race. One that still hangs after the 60 seconds loses to
    // 'waits', and the test fails at once instead of hanging, too.
    expect(await Promise.race([failure, 'waits'])).toContain('font');
    canvas.destroy();
    uninstall();
  });

  it('that loads late replaces the last one in copies, too, and undo restores the text’s place', async () => {
    const own = createTestFonts();
    const uninstall = own.install();
    await own.load('A');
    const driver = new CanvasDriver().load([{ type: 'TEXT', text: 'A', style, x: 20, y: 30 }]);
    const { canvas } = driver;
    canvas.selectAll();
    canvas.updateSelectedAttributes({ style: { fontFamily: 'Late' } });
    canvas.importCopyPasteData(canvas.exportSelectedJSON());
    const [copy] = canvas.selected as TextDisplay[];
    expect(copy!.isFontMissing).toBe(true);
    canvas.translateSelected({ deltaX: 50 });
    own.letGo();
    await vi.waitFor(() => expect(signsOf(copy!)).toEqual(['A']));
    // Takes back only the shift by 50. The copy was pasted right onto the original, so both must
    // be at 20, 30 again, although the font arrived after the shift.
    canvas.undo();
    expect(driver.records()).toMatchObject([
      { x: 20, y: 30 },
      { x: 20, y: 30 },
    ]);
    driver.destroy();
    uninstall();
  });

  it('that can’t be loaded leaves the text as it looked, also after opening it and after an undone deletion', async () => {
    const own = createTestFonts();
    const uninstall = own.install();
    await own.load('AB');
    const left = { ...style, align: 'left' };
    const driver = new CanvasDriver().load([{ type: 'TEXT', text: 'A\nB', style: left, x: 20, y: 30 }]);
    const { canvas } = driver;
    const box = canvas.getDisplaysBounds('all');
    canvas.selectAll();
    canvas.updateSelectedAttributes({ text: 'AA', style: { fontFamily: 'Late' } });
    canvas.removeSelected();
    canvas.undo();
    const opened = new CanvasDriver().load(plain(canvas.exportCanvasJSON()));
    // The records already say 'AA', but until the font is there the old signs A and B stay in the
    // old box, both after the undone deletion and in a design opened from the export.
    for (const each of [canvas, opened.canvas]) {
      expect(each.getDisplaysBounds('all')).toEqual(box);
      expect(signsOf(each.getViewportDisplayObjects()[0] as TextDisplay)).toEqual(['A', 'B']);
    }
    own.letGo();
    const [text] = canvas.getViewportDisplayObjects() as TextDisplay[];
    await vi.waitFor(() => expect(signsOf(text!)).toEqual(['A', 'A']));
    expect(driver.records()).toMatchObject([{ x: 20, y: 30 }]);
    driver.destroy();
    opened.destroy();
    uninstall();
  });

  it('that was still loading when the design was saved, or a step was made, leaves the text in its middle', async () => {
    const own = createTestFonts();
    const uninstall = own.install();
    await own.load('A');
    const driver = new CanvasDriver().load([{ type: 'TEXT', text: 'A', style, x: 100, y: 100 }]);
    const { canvas } = driver;
    canvas.selectAll();
    canvas.updateSelectedAttributes({ text: 'AAAA', style: { align: 'center', fontFamily: 'Late' } });
    // Saved while one old letter stands for four new ones. The fill below adds a step in the same
    // state, so both the file and the undo start from the narrow look.
    const saved = plain(canvas.exportCanvasJSON());
    canvas.updateSelectedAttributes({ isFill: true });
    const boxOf = (each: CanvasDriver) => each.canvas.getDisplaysBounds('all');
    const { width } = boxOf(driver);
    own.letGo();
    await vi.waitFor(() => expect(boxOf(driver).width).toBeGreaterThan(3 * width));
    const box = boxOf(driver);
    const opened = new CanvasDriver().load(saved);
    canvas.undo();
    // Each has to grow around the middle of the narrow text to reach the reference box. Keeping
    // the left edge would shift the wide text to the right.
    for (const each of [opened, driver])
      await vi.waitFor(() => expect(plain(boxOf(each))).toEqual(plain(box)));
    driver.destroy();
    opened.destroy();
    uninstall();
  });

  it.each(['moved', 'resized'])(
    'that arrives while its text is %s squeezes nothing, and undo leads to where it was',
    async (kind) => {
      const own = createTestFonts();
      const uninstall = own.install();
      await own.load('A');
      const driver = new CanvasDriver().load([{ type: 'TEXT', text: 'A', style, x: 100, y: 100 }]);
      const { canvas } = driver;
      canvas.selectAll();
      canvas.updateSelectedAttributes({ text: 'AAAA', style: { align: 'center', fontFamily: 'Late' } });
      const box = () => canvas.getDisplaysBounds('all');
      const before = box();
      // Half of the box is its middle, where a press moves the text; the whole is its lower right
      // corner, where a press resizes it.
      const share = kind === 'moved' ? 0.5 : 1;
      const [x, y] = [before.x + share * before.width, before.y + share * before.height];
      driver.press(x, y).move(x + 20, y + 20);
      // The font comes between two moves of one drag, and the box becomes more than three times as
      // wide. Measured against the old box, the next move would stretch the text, so both scales
      // must stay equal.
      own.letGo();
      await vi.waitFor(() => expect(box().width).toBeGreaterThan(3 * before.width));
      driver.move(x + 30, y + 30).release();
      const { scale } = driver.records()[0]!;
      expect(scale.x).toBeCloseTo(scale.y);
      canvas.undo();
      const after = box();
      // The width is that of the new font even after undo, so the left edge can't be compared. The
      // middle and the top are what must return.
      expect([after.x + after.width / 2, after.y]).toEqual([
        expect.closeTo(before.x + before.width / 2),
        expect.closeTo(before.y),
      ]);
      driver.destroy();
      uninstall();
    },
  );

  it.each([true, false])(
    'that loads late places a text with its size, unless it was moved (%s)',
    async (isMoved) => {
      const own = createTestFonts();
      const uninstall = own.install();
      const { canvas } = new CanvasDriver().load([]);
      const text = { type: 'TEXT', text: 'A', style: { ...style, fontFamily: 'Late' } };
      canvas.addTextToViewport({ offsetX: 'center', offsetY: 'center' }, text);
      const [placed] = canvas.selected as TextDisplay[];
      const shape = { type: 'RECT', id: 'shape', x: 0, y: 0, width: 1, height: 1 };
      canvas.importCanvasJSONAsTemplate({
        canvasData: { displays: [{ ...text, id: 'text', x: 0, y: 0 }, shape] },
        placeOption: { width: 100, offsetX: 50 },
      });
      if (isMoved) canvas.updateDisplayObjectsAttributes({ x: 9 }, { displayObjectsQuery: [placed!] });
      own.letGo();
      await vi.waitFor(() => expect(signsOf(placed!)).toEqual(['A']));
      const { x, width } = placed!.toJSON(canvas.viewport);
      // A moved text keeps its given x of 9 as its left edge. One left alone is held by its
      // middle, at 388 / 2 = 194, however wide the font makes it.
      expect(x + (isMoved ? 0 : width / 2)).toBeCloseTo(isMoved ? 9 : 388 / 2);
      const template = canvas.getViewportDisplayObjects().filter((display) => display !== placed);
      // The template is fitted as a whole: its text and shape together must start at 50 and be 100
      // wide once the font is there, whether or not the other text was moved.
      await vi.waitFor(() =>
        expect(canvas.viewport.getGroupBounds(template, true)).toMatchObject({
          x: expect.closeTo(50),
          width: expect.closeTo(100),
        }),
      );
      canvas.destroy();
      uninstall();
    },
  );
});
