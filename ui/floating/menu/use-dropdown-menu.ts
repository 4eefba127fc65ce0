import { computed, nextTick, type Ref, ref } from 'vue';
import { addStyles } from '../../foundation/add-styles';
import { clickOnKey, useOutsideClick } from '../../foundation/dom-events';
import { newElementId } from '../../foundation/element-id';
import { useEscapeKey } from '../../foundation/escape-key';
import { isMultiLine } from '../../foundation/measure';
import { closeWithPopup } from '../../layers/popup/popup-shown';
import { useAnchor } from '../anchor';
import styles from './menu.css?inline';

const PLACE = { placement: 'bottom-start', offset: [0, 10] } as const;
const ROW = '[role="option"]:not([aria-disabled="true"])';

interface DropdownOptions {
  root: Ref<HTMLElement | undefined>;
  trigger: Ref<HTMLElement | undefined>;
  menu: Ref<HTMLElement | undefined>;
  onOpen: () => void;
  onClose: () => void;
}

/** Controls the menu of a select or a cascader: opening and closing, its position, and the look of its labels. */
export function useDropdownMenu({ root, trigger, menu, onOpen, onClose }: DropdownOptions) {
  // The trigger needs the styles before the menu is first opened.
  addStyles(styles);
  const isOpen = ref(false);
  const isMultiline = ref(false);
  const menuId = newElementId();
  const triggerId = `${menuId}-trigger`;

  useAnchor([trigger, menu], PLACE, () => isOpen.value);

  async function open() {
    isOpen.value = true;
    onOpen();
    await nextTick();
    const box = menu.value;
    if (!box) return;
    box.showPopover?.();
    const lastLabel = [...box.querySelectorAll<HTMLElement>('.ovd-menu__label')].at(-1);
    isMultiline.value = Boolean(lastLabel && isMultiLine(lastLabel));
    const row = box.querySelector<HTMLElement>(`${ROW}[aria-selected="true"]`);
    (row ?? box.querySelector<HTMLElement>(ROW))?.focus({ preventScroll: true });
  }

  /** Closes the menu without an event. `close` also calls `onClose`. */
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

  closeWithPopup(close);
  useEscapeKey(() => isOpen.value, close);
  useOutsideClick([root], close);

  return {
    isOpen,
    isMultiline,
    // As a popover the menu is above the whole page. So a popup around it doesn't cut it off, and transforms don't move it.
    menuProps: { id: menuId, popover: 'manual' },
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
  };
}
