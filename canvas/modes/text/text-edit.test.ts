/*
 * Drives a whole canvas with simulated pointers, test fonts and fake timers. The first group
 * checks what typing leaves in the records and in the history, mostly by undoing everything and
 * redoing it again. The second group checks which index a press or a drag finds. The helpers reach
 * the plugin through the active sub mode, so they work only while an edit is open.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { TextDisplay, TextRecord } from '../../displays/text/text-display';
import { lerpPoint } from '../../geometry/points';
import { CanvasDriver } from '../../testing/driver';
import { createTestFonts } from '../../testing/fonts';
import type { TextEditMode } from './text-edit-mode';

const LAYER = { layerTag: '#000000', layerColor: '#000000' };
const style = { fontFamily: 'Noto', fontSubfamily: 'Regular', fontSize: 72 };
/**
 * The text has 4 code units with its line break, so a caret at its end is at 4. The rectangle
 * covers 300 to 320 by 20 to 40, where a tap at (310, 30) hits it.
 */
const DESIGN = [
  { ...LAYER, id: 'text', type: 'TEXT', text: 'AB\nC', style, x: 100, y: 100, zOrder: 1 },
  { ...LAYER, id: 'rect', type: 'RECT', x: 300, y: 20, width: 20, height: 20, isFill: true, zOrder: 2 },
];

let driver: CanvasDriver;
let uninstall: () => void;

beforeEach(async () => {
  const fonts = createTestFonts();
  uninstall = fonts.install();
  // Awaited before the fake timers are installed, as those advance only when a test says so.
  await fonts.load('ABCDSabcd \u{1f192}');
  vi.useFakeTimers();
  driver = new CanvasDriver();
});
afterEach(() => {
  vi.useRealTimers();
  driver.destroy();
  uninstall();
});

const mode = () => driver.canvas.modeManager.curSubEditMode as unknown as TextEditMode;
const plugin = () => mode().curPlugin;
const selection = () => [plugin().selectionStart, plugin().selectionEnd];
const open = () => driver.canvas.updateSubEditMode('TEXT_EDIT', { target: 'text' });
const texts = () =>
  (driver.records() as TextRecord[]).filter(({ type }) => type === 'TEXT').map(({ text }) => text);
const commands = () => driver.canvas.operationStack.undoStack.map(({ cmd }) => cmd);
/**
 * Advancing by 0 ms lets the pending promises finish, so the text is shown, but doesn't use up the
 * 500 ms after which a step is recorded.
 */
const paste = async (text: string) => {
  driver.canvas.onPaste(text);
  await vi.advanceTimersByTimeAsync(0);
};

/** Back to the first state and forth to the last one, both bit for bit. */
function expectReplay(start: unknown): void {
  const { canvas } = driver;
  const end = driver.records();
  while (canvas.canUndo) canvas.undo();
  expect(driver.records()).toEqual(start);
  while (canvas.canRedo) canvas.redo();
  expect(driver.records()).toEqual(end);
  // The last redo must leave no edit open, so this helper suits only tests whose edit has ended.
  expect(canvas.modeManager.curSubEditMode).toBeNull();
}

describe('writing', () => {
  it('a tap with the text tool begins a text that the first key replaces; each burst of keys is one step', async () => {
    driver.load(DESIGN);
    const { canvas } = driver;
    const start = driver.records();
    canvas.updateEditMode('TEXT');
    driver.tap(40, 50);
    // A new text starts with all of its 5 letters selected, which is why the first paste replaces
    // them.
    expect(selection()).toEqual([0, 5]);
    expect(canvas.getDisplayJSON(canvas.selected[0]!)).toMatchObject({ x: 40, y: 50, text: 'HELLO' });
    await paste('a');
    await paste('b\r\nc');
    // "a" and "b\nc" came without a pause and become one step here. The "d" below is recorded by
    // the end of the edit, before the timer would do it.
    await vi.advanceTimersByTimeAsync(500);
    await paste('d');
    driver.tap(310, 30);
    expect(commands()).toEqual(['StartTextEdit', 'InputText', 'InputText', 'EndTextEdit']);
    expect(texts()).toContain('ab\ncd');
    expect(canvas.selected.map(({ id }) => id)).toEqual(['rect']);
    expectReplay(start);
  });

  it('undo takes back what was just typed, and the caret follows', async () => {
    driver.load(DESIGN);
    open();
    expect(selection()).toEqual([4, 4]);
    await paste('ab');
    await vi.advanceTimersByTimeAsync(500);
    await paste('cd');
    // "cd" is still waiting for its pause. It must become a step of its own first, or this undo
    // would take back "ab" as well.
    driver.canvas.undo();
    expect([texts(), selection()]).toEqual([['AB\nCab'], [6, 6]]);
    driver.canvas.undo();
    expect([texts(), selection()]).toEqual([['AB\nC'], [4, 4]]);
    driver.canvas.redo();
    driver.canvas.redo();
    expect([texts(), selection()]).toEqual([['AB\nCabcd'], [8, 8]]);
  });

  it('a text that is left blank is gone, and comes back with undo', async () => {
    driver.load(DESIGN);
    const start = driver.records();
    open();
    driver.canvas.selectAll();
    expect(driver.canvas.onCut()).toBe('AB\nC');
    // Two spaces count as blank, so the end of the edit removes the text.
    await paste('  ');
    driver.canvas.onEsc();
    expect(texts()).toEqual([]);
    expectReplay(start);
  });

  it('signs that load late bring back nothing that was overwritten, and the last ones are not lost', async () => {
    driver.load([{ ...DESIGN[0]!, style: { ...style, fontFamily: 'Late' } }]);
    open();
    driver.canvas.onPaste('a');
    // Nothing is shown yet, but the second paste builds on what was typed and not on the visible
    // text, so "a" isn't lost.
    driver.canvas.onPaste('b');
    expect(texts()).toEqual(['AB\nC']);
    // Ending the edit writes the waiting value at once. The signs that arrive later must not
    // change it again.
    driver.canvas.onEsc();
    expect(texts()).toEqual(['AB\nCab']);
    await vi.advanceTimersByTimeAsync(1000);
    expect(texts()).toEqual(['AB\nCab']);
  });

  it.each([
    ['another tool', () => driver.canvas.updateEditMode('RECT')],
    ['another mode', () => driver.canvas.updateSubEditMode('COMPOUND_PATH_EDIT', { target: 'none' })],
    ['a text that others removed', () => driver.canvas.removeElements(['text'])],
  ])('%s in the middle of a word breaks nothing', async (_, leave) => {
    driver.load(DESIGN);
    const start = driver.records();
    open();
    driver.canvas.onPaste('a');
    leave();
    // Closes a mode that the step before may have opened, as the replay expects none at its end.
    driver.canvas.updateSubEditMode(null);
    await vi.advanceTimersByTimeAsync(1000);
    const text = driver.canvas.getViewportDisplayObjects().find(({ id }) => id === 'text') as TextDisplay;
    // Both flags are set for the time of the edit and must be reset on each way out. A removed
    // text has none to check.
    expect(text ? [text.isEditing, text.weldDisabled] : []).not.toContain(true);
    expectReplay(start);
  });
});

describe('pointing', () => {
  /** A part of the way through a sign, in the world. */
  const at = (index: number, share: number) => {
    const [topLeft, topRight, , bottomLeft] = plugin().getCharPoly(index)!;
    // Goes along the top edge and half way down the left edge, so it also fits turned signs. Both
    // points contain the corner, so it is subtracted once: corners (10, 0), (20, 0) and (10, 8)
    // with a share of 0.8 give (18, 4).
    const along = lerpPoint(topLeft!, topRight!, share);
    const down = lerpPoint(topLeft!, bottomLeft!, 0.5);
    return [along.x + down.x - topLeft!.x, along.y + down.y - topLeft!.y] as const;
  };

  it('a press sets the caret beside the nearer side of a sign; Shift extends, a drag selects both ways', () => {
    driver.load([{ ...DESIGN[0]!, text: 'A\u{1f192}\nBCD' }]);
    open();
    // The second sign takes two code units, 1 and 2, so its right side is at 3. The line break is
    // 3, and B, C and D are 4, 5 and 6.
    driver.tap(...at(1, 0.8));
    expect(selection()).toEqual([3, 3]);
    driver.tap(...at(1, 0.2));
    expect(selection()).toEqual([1, 1]);
    driver.with({ shiftKey: true }).tap(...at(5, 0.8));
    expect(selection()).toEqual([1, 6]);
    driver.tap(...at(4, 0.2));
    expect(selection()).toEqual([1, 4]);
    // The drag is anchored at 5. The moves below find 7, 5 and 1: a range forward, a bare caret,
    // and a range backward.
    driver.with({ shiftKey: false, pointerType: 'touch' }).press(...at(5, 0.2));
    for (const [index, expected, direction] of [
      [6, [5, 7], 'forward'],
      [4, [5, 5], 'none'],
      [0, [1, 5], 'backward'],
    ] as const) {
      driver.move(...at(index, 0.9)).frame();
      expect([selection(), plugin().selectionDirection]).toEqual([expected, direction]);
    }
    driver.release();
    expect(driver.canvas.modeManager.curSubEditModeName).toBe('TEXT_EDIT');
  });

  it('a press after capitals, also after "ß", whose capital is two letters, sets the caret there and selects nothing', async () => {
    driver.load([{ ...DESIGN[0]!, text: 'aß', style: { ...style, isUppercase: true } }]);
    open();
    const { x, y, width, height } = driver.records()[0] as TextRecord;
    // Two typed letters are shown as three capitals, so the index found at the right edge has to
    // be led back to the typed text.
    driver.tap(x! + width!, y! + height! / 2);
    await paste('b');
    expect(texts()).toEqual(['aßb']);
    expect(plugin().getCharPoly(3)![0]!.x).toBeGreaterThan(x! + width!);
  });

  it('a press on a letter sets the caret after its vowel signs, not before them', () => {
    driver.load([{ ...DESIGN[0]!, text: 'AB' }]);
    const { fontData } = driver.records()[0] as TextRecord;
    const { A, B } = fontData!.glyphData!;
    // Borrows the shapes of A and B for the letter and its vowel sign, so the test needs no Thai
    // font.
    const thai = { ...fontData, glyphData: { ก: A, '\u0e35': B } };
    driver.load([{ ...DESIGN[0]!, id: 'thai', text: 'กี', fontData: thai }]);
    driver.canvas.updateSubEditMode('TEXT_EDIT', { target: 'thai' });
    driver.tap(...at(0, 0.8));
    expect(selection()).toEqual([2, 2]);
  });

  it('finds the sign on an arc', () => {
    driver.load([{ ...DESIGN[0]!, text: 'ABCD\nabcd', style: { ...style, curveX: 60, curveY: 40 } }]);
    open();
    // First and last signs of both lines. Index 4 is the line break and is left out.
    for (const index of [0, 3, 5, 8]) {
      driver.tap(...at(index, 0.1));
      expect(selection()).toEqual([index, index]);
    }
  });

  it('a second finger moves the view and leaves the edit open', () => {
    driver.load(DESIGN);
    open();
    // Lies beside the text, so lifting this finger alone would end the edit. The second finger has
    // to call that off.
    driver.with({ pointerType: 'touch' }).press(10, 10);
    driver.with({ pointerId: 2 }).press(60, 60).move(80, 80).frame().release();
    driver.with({ pointerId: 1 }).release();
    expect(driver.canvas.modeManager.curSubEditModeName).toBe('TEXT_EDIT');
  });
});
