import { computed, nextTick, type Ref, ref } from 'vue';
import { clickOnKey, useOutsideClick } from '../../foundation/dom-events';
import { newElementId } from '../../foundation/element-id';
import { opensUpwards } from './menu-rows';

const GAP = 10;
const ROW = '[role="option"]:not([aria-disabled="true"])';

function wraps(label: HTMLElement): boolean {
  const { lineHeight, fontSize } = getComputedStyle(label);
  return label.offsetHeight > Math.ceil(Number.parseFloat(lineHeight) || 1.5 * Number.parseFloat(fontSize));
}

interface DropdownOptions {
  root: Ref<HTMLElement | undefined>;
  trigger: Ref<HTMLElement | undefined>;
  menu: Ref<HTMLElement | undefined>;
  onOpen: () => void;
  onClose: () => void;
}

/** The menu of a select or a cascader: opening, closing, its place and the look of its labels. */
export function useDropdownMenu({ root, trigger, menu, onOpen, onClose }: DropdownOptions) {
  const isOpen = ref(false);
  const isMultiline = ref(false);
  const isAbove = ref(false);
  const height = ref(0);
  const menuId = newElementId();
  const triggerId = `${menuId}-trigger`;

  async function open() {
    isOpen.value = true;
    isAbove.value = false;
    onOpen();
    await nextTick();
    const box = menu.value;
    if (!box) return;
    height.value = box.offsetHeight;
    isAbove.value = opensUpwards(box.getBoundingClientRect(), window.innerHeight);
    const lastLabel = [...box.querySelectorAll<HTMLElement>('.ovd-menu__label')].at(-1);
    isMultiline.value = Boolean(lastLabel && wraps(lastLabel));
    const row = box.querySelector<HTMLElement>(`${ROW}[aria-selected="true"]`);
    (row ?? box.querySelector<HTMLElement>(ROW))?.focus({ preventScroll: true });
  }

  /** Takes the menu away without a word; `close` also reports it. */
  function hide() {
    if (menu.value?.contains(document.activeElement)) trigger.value?.focus({ preventScroll: true });
    isOpen.value = false;
  }

  function close() {
    if (!isOpen.value) return;
    hide();
    onClose();
  }

  const toggle = () => (isOpen.value ? close() : void open());

  /** The key ends the menu only, and not also the popup around it. */
  function closeOnEscape(event: KeyboardEvent) {
    if (!isOpen.value) return;
    event.stopPropagation();
    close();
  }

  useOutsideClick([root], close);

  return {
    isOpen,
    isMultiline,
    menuStyle: computed(() => (isAbove.value ? { top: `${-(height.value + GAP)}px` } : undefined)),
    menuId,
    triggerId,
    triggerProps: computed(() => ({
      id: triggerId,
      role: 'combobox',
      tabindex: 0,
      'aria-haspopup': 'listbox' as const,
      'aria-expanded': isOpen.value,
      'aria-controls': menuId,
      onClick: toggle,
      onKeydown: clickOnKey,
    })),
    hide,
    close,
    closeOnEscape,
  };
}
