import { type Ref, useTemplateRef } from 'vue';
import { type Selection, insertText as typeOver } from '@/ui/input/numbers';

/** The members of the kit's input that the fields of the number keyboards use. */
interface KitInput {
  inputRef?: HTMLInputElement;
  focus(): void;
  blur(): void;
}

interface KeyInputOptions {
  /** Whether the field allows this text. */
  accepts: (text: string) => boolean;
  onTyped: (text: string) => void;
}

/** The minus key changes the sign of the whole number, wherever the caret is. */
function pressKey(text: string, selection: Selection, key: string): { text: string; caret: number } {
  if (key !== '-') return typeOver(text, selection, key);
  const next = text.startsWith('-') ? text.slice(1) : `-${text}`;
  return { text: next, caret: Math.max(0, selection.end + next.length - text.length) };
}

/** Lets a keyboard of the page type into the kit's input. That needs the template ref "field". */
export function useKeyInput(text: Ref<string>, { accepts, onTyped }: KeyInputOptions) {
  const field = useTemplateRef<KitInput>('field');
  const native = () => field.value?.inputRef;

  function insertText(key: string): void {
    if (typeof key !== 'string') throw new TypeError('inserted text must be a string');
    const input = native();
    const selection = { start: input?.selectionStart ?? 0, end: input?.selectionEnd ?? 0 };
    const next = pressKey(text.value, selection, key);
    if (!accepts(next.text)) return;
    text.value = next.text;
    if (input) {
      // Written directly: the next key may be pressed before the page is rendered again.
      input.value = next.text;
      input.setSelectionRange(next.caret, next.caret);
    }
    onTyped(next.text);
  }

  return {
    native,
    insertText,
    deleteText: () => insertText(''),
    focus() {
      field.value?.focus();
      const end = text.value.length;
      native()?.setSelectionRange(end, end);
    },
    /** Selects the whole number, so that the first key replaces it. */
    select() {
      field.value?.focus();
      native()?.select();
    },
    blur: () => field.value?.blur(),
  };
}
