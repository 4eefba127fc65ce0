/*
 * Checks the hidden textarea in a real page: the tests set its value, send it DOM events and
 * compare the text on the canvas, the active sub mode and the presence of the field. Before each
 * test, a fresh canvas opens a newly created text.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { KCanvas } from '../../index';

let canvas: KCanvas;
beforeEach(async () => {
  const view = document.createElement('canvas');
  document.body.replaceChildren(view);
  canvas = new KCanvas({
    appConfig: { view, width: 400, height: 300 },
    viewportConfig: { worldWidth: 400, worldHeight: 300 },
  });
  await canvas.ready;
  canvas.updateSubEditMode('TEXT_EDIT', { type: 'create', globalPoint: { x: 50, y: 50 } });
});
// The second test has already destroyed its canvas, so destroy must bear a second call.
afterEach(() => canvas.destroy());

const field = () => document.querySelector<HTMLTextAreaElement>('textarea.text-edit');
const shown = () => (canvas.getMultiDisplayJSON('all') as { text?: string }[]).map(({ text }) => text);
const key = (type: string, isComposing = false) =>
  field()?.dispatchEvent(new KeyboardEvent(type, { code: 'Escape', isComposing, bubbles: true }));

/** As an input method writes: the word in the making replaces itself. */
async function compose(word: string): Promise<void> {
  // An event made by a script doesn't change the field, so the value has to be set first.
  field()!.value = word;
  field()!.dispatchEvent(new InputEvent('input', { inputType: 'insertCompositionText', isComposing: true }));
  await vi.waitFor(() => expect(shown()).toEqual([word]));
}

test('an input method writes into the text, and its Escape is no end', async () => {
  expect(document.activeElement).toBe(field());
  expect(field()!.value).toBe('HELLO');
  field()!.dispatchEvent(new CompositionEvent('compositionstart'));
  await compose('H');
  await compose('HO');
  // Three ways by which Escape can arrive during a composition. The keyup doesn't carry the
  // composing flag, so the state must be remembered from compositionstart.
  key('keydown', true);
  key('keyup');
  canvas.onEsc();
  expect(canvas.modeManager.curSubEditModeName).toBe('TEXT_EDIT');
  field()!.dispatchEvent(new CompositionEvent('compositionend'));
  key('keydown');
  key('keyup');
  expect(canvas.modeManager.curSubEditMode).toBeNull();
  expect(field()).toBeNull();
  expect(shown()).toEqual(['HO']);
});

test('undo and the clipboard are the host’s; a canvas destroyed in the middle of a word leaves nothing behind', async () => {
  for (const inputType of ['historyUndo', 'insertFromPaste', 'insertText']) {
    const event = new InputEvent('beforeinput', { inputType, cancelable: true });
    // dispatchEvent returns false if a handler has prevented the default, so only insertText may
    // go through to the field.
    expect([inputType, field()!.dispatchEvent(event)]).toEqual([inputType, inputType === 'insertText']);
  }
  field()!.value = 'HOLE';
  field()!.dispatchEvent(new InputEvent('input'));
  canvas.destroy();
  // Gives work left over from the last input a turn to run after the canvas is gone.
  await new Promise((resolve) => setTimeout(resolve));
  expect(field()).toBeNull();
});
