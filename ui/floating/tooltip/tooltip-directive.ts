/*
 * Shows a text or a component in a bubble beside an element while a finger rests on it. The
 * directive hooks keep one `PressTooltip` per element in a weak map, pass it new options after
 * updates and destroy it on unmounting. A touch starts the press timer, which shows the bubble
 * when it runs out. The end of the touch cancels the timer and hides the bubble.
 */
import type { Placement } from '@floating-ui/dom';
import {
  type Component,
  createTextVNode,
  createVNode,
  type Directive,
  isVNode,
  render,
  type VNode,
} from 'vue';
import { addStyles } from '../../foundation/add-styles';
import { kitContext } from '../../foundation/installable';
import { topZIndex } from '../../foundation/layer-order';
import { kitNamespace } from '../../foundation/naming';
import { followTouch } from '../../foundation/touch-tracker';
import { anchorTo, loadPlacing } from '../anchor';
import { DEFAULT_PRESS_MS, pressTimer } from './press-timer';
import styles from './tooltip.css?inline';

export interface TooltipOptions {
  /** If false when the element is mounted, it never gets a tooltip. */
  show?: boolean;
  /**
   * Read when the press time is over, so a change during the press still counts.
   */
  disabled?: boolean;
  content?: string | Component;
  placement?: Placement;
  size?: 'small' | 'medium';
  offset?: readonly [number, number];
  /**
   * Milliseconds. With 0, `pressTimer` uses its default.
   */
  pressTime?: number;
  /** The element that gets the bubble. By default the body of the document. */
  boundary?: 'parent' | HTMLElement;
  onShow?: () => void;
  onHide?: () => void;
}

const DEFAULTS = {
  show: true,
  disabled: false,
  content: '' as string | Component,
  placement: 'top' as Placement,
  size: 'medium' as 'small' | 'medium',
  offset: [0, 10] as readonly [number, number],
  pressTime: DEFAULT_PRESS_MS,
};

type Value = string | TooltipOptions | undefined;
type Options = TooltipOptions & typeof DEFAULTS;

/**
 * The string "Hi" becomes `{ content: 'Hi' }`. Without a value the defaults remain, as spreading
 * undefined adds nothing.
 */
function normalise(value: Value): Options {
  return { ...DEFAULTS, ...(typeof value === 'string' ? { content: value } : value) };
}

const { bem } = kitNamespace('tooltip');

function contentNode(content: string | Component): VNode {
  if (typeof content === 'string') return createTextVNode(content);
  const vnode = isVNode(content) ? content : createVNode(content);
  // `render` is called outside the component tree here, so the node inherits no app context and
  // gets one by hand.
  vnode.appContext = kitContext();
  return vnode;
}

function block(className: string): HTMLElement {
  const element = document.createElement('div');
  element.className = className;
  return element;
}

/** The bubble of one element, shown while a finger rests on it. */
class PressTooltip {
  private readonly bubble = block('');
  private readonly content = block(bem('content'));
  private readonly press = pressTimer(() => this.show());
  /**
   * Set exactly while the bubble is shown, so it also serves as the flag for that.
   */
  private stopAnchoring: (() => void) | undefined;

  constructor(
    private readonly element: HTMLElement,
    private options: Options,
  ) {
    addStyles(styles);
    this.bubble.setAttribute('role', 'tooltip');
    this.bubble.append(block(bem('arrow')), this.content);
    this.apply(options);
    element.addEventListener('touchstart', this.onTouchStart, { passive: true });
  }

  apply(options: Options): void {
    this.options = options;
    this.bubble.className = bem([options.size]);
    this.bubble.style.zIndex = String(topZIndex() + 1);
    // Rendering into the same element again patches the earlier content instead of adding to it.
    render(contentNode(options.content), this.content);
    // A running anchor keeps the placement and offset it was started with, so a visible bubble has
    // to be anchored anew.
    if (this.stopAnchoring) {
      this.stopAnchoring();
      this.stopAnchoring = anchorTo(this.element, this.bubble, options);
    }
  }

  destroy(): void {
    // The timer must end first, or it could show the bubble of an element that is already gone.
    this.press.end();
    this.element.removeEventListener('touchstart', this.onTouchStart);
    this.hide();
  }

  /**
   * An arrow function in a field keeps `this` and is one fixed reference, which
   * `removeEventListener` needs.
   */
  private readonly onTouchStart = (event: TouchEvent) => {
    // Loading starts with the touch, so the press time can cover the wait for the positioning
    // code.
    void loadPlacing();
    this.press.start(this.options.pressTime);
    followTouch(event, {
      end: () => {
        this.press.end();
        this.hide();
      },
    });
  };

  private show(): void {
    const { disabled, boundary, onShow } = this.options;
    if (disabled || this.stopAnchoring) return;
    // An element without a parent gives null here, and the bubble then goes to the body.
    const container = boundary === 'parent' ? this.element.parentElement : boundary;
    (container ?? document.body).append(this.bubble);
    this.stopAnchoring = anchorTo(this.element, this.bubble, this.options);
    onShow?.();
    this.bubble.toggleAttribute('data-show', true);
  }

  private hide(): void {
    // A touch shorter than the press time ends here, so `onHide` is only called after the bubble
    // was shown. A second call does nothing.
    if (!this.stopAnchoring) return;
    this.bubble.removeAttribute('data-show');
    this.stopAnchoring();
    this.stopAnchoring = undefined;
    this.bubble.remove();
    this.options.onHide?.();
  }
}

/**
 * Weak keys, so an entry doesn't keep its element in memory.
 */
const tooltips = new WeakMap<HTMLElement, PressTooltip>();

/** `v-tooltip`: a text, or options. */
export const vTooltip: Directive<HTMLElement, Value> = {
  beforeMount(element, { value }) {
    const options = normalise(value);
    // Without an entry, the two other hooks do nothing for this element.
    if (options.show) tooltips.set(element, new PressTooltip(element, options));
  },
  updated(element, { value }) {
    // Vue calls this after each update of the surrounding component, even if the value is the
    // same.
    tooltips.get(element)?.apply(normalise(value));
  },
  unmounted(element) {
    tooltips.get(element)?.destroy();
    tooltips.delete(element);
  },
};
