/*
 * Turns touches and mouse presses on a list into a drag that sorts. A touch passes through `press`
 * and a long-press timer before `lift`, while the mouse lifts at once. Each move then runs
 * `follow`, which shifts the floating copy, finds the drop index and wakes the edge scroller.
 * `release` reports the outcome, and `cleanUp` returns everything to idle. All steps share one
 * reactive `state`, from which the neighbours' styles are also calculated.
 */
import { useTimeoutFn } from '@vueuse/core';
import { computed, onScopeDispose, type Ref, reactive, watch } from 'vue';
import { listenOn, stopEvent } from '../../../foundation/dom-events';
import { edgeScroller } from './auto-scroll';
import type { Axis } from './axis';
import { type DragOptions, dropIndexAt, idleDrag, type RenderedRange, slideOf } from './drag-state';
import { type FloatingCopy, liftCopy } from './floating-copy';

const LONG_PRESS_MS = 350;
/** If the finger moves farther before the long press is complete, no drag begins. */
const PRESS_TOLERANCE = 20;
const SLIDE_MS = 250;
const SLIDE_MS_WHILE_SCROLLING = 200;

export interface DragEvents {
  'drag-start': [index: number];
  'drag-move': [index: number, dropIndex: number];
  'drag-end': [index: number, dropIndex: number];
  'drag-cancel': [index: number];
}

type Emit = <K extends keyof DragEvents>(event: K, ...args: DragEvents[K]) => void;

interface Point {
  clientX: number;
  clientY: number;
}

/**
 * Lets the user drag an item to another position. This only shows and reports the move, and the page has to move the item.
 * The neighbours make room by `itemStyle`, so items that are rendered while the list scrolls are in the right place at once.
 */
export function dragSorter(options: {
  draggable: () => boolean;
  dragOptions: () => DragOptions;
  axis: () => Axis;
  container: Readonly<Ref<HTMLElement | undefined>>;
  count: () => number;
  range: () => RenderedRange;
  /** The position of the first item in the container. */
  listStart: () => number;
  getItemOffset: (index: number) => number;
  getItemSize: (index: number) => number;
  emit: Emit;
}) {
  const { axis, container, range, emit } = options;
  const state = reactive(idleDrag());
  let copy: FloatingCopy | undefined;

  const isRendered = (index: number) => index >= range().start && index <= range().end;
  const centreOf = (index: number) => options.getItemOffset(index) + options.getItemSize(index) / 2;

  const isHorizontal = () => axis().pointer === 'clientX';
  const pointer = () => (isHorizontal() ? state.currentX : state.currentY);
  const moved = () => pointer() - (isHorizontal() ? state.startX : state.startY);

  const scroller = edgeScroller({
    axis,
    // Without a container the scroller finds no direction, so its loop ends by itself once nothing
    // is dragged.
    container: () => (state.dragging ? container.value : undefined),
    pointer,
    // By default a thirtieth of the item's length per frame, but at least 1: an item of 90 px
    // gives 3 px.
    speed: () => options.dragOptions().autoScrollSpeed ?? Math.max(1, Math.round(state.dragItemHeight / 30)),
    onScroll: findPlace,
  });

  // Runs after each scroll step too, because the items then pass under a pointer that may be
  // resting.
  function findPlace(): void {
    const box = container.value!.getBoundingClientRect();
    const { start, scroll } = axis();
    // Converts from the screen to the list. With the pointer at 300, the box at 100, 400 scrolled
    // and the list starting at 50, the place is 550.
    const place = pointer() - box[start] + container.value![scroll] - options.listStart();
    const threshold = options.dragOptions().swapThreshold ?? 0;
    // The search starts from the last drop index, so the threshold has to be overcome in both
    // directions. With items of 50 px and drop index 2, place 180 is past the centre of item 3 at
    // 175 and gives 3. With a threshold of 10 it stays 2.
    state.dropIndex = dropIndexAt(place, state.dropIndex, { range: range(), threshold, centreOf });
    if (isRendered(state.dropIndex)) emit('drag-move', state.dragIndex, state.dropIndex);
  }

  /** The item that can be dragged by the element that was pressed. */
  function draggableItem(target: EventTarget | null): HTMLElement | undefined {
    const { disabled, handle } = options.dragOptions();
    if (!(target instanceof Element) || !options.draggable() || disabled) return undefined;
    if (handle && !target.closest(handle)) return undefined;
    const item = target.closest<HTMLElement>('[data-index]');
    // `closest` may also find an element around the container, for example when this list lies
    // within an item of another one.
    return item && container.value?.contains(item) && isRendered(Number(item.dataset.index))
      ? item
      : undefined;
  }

  function press(item: HTMLElement, { clientX, clientY }: Point): void {
    cleanUp();
    const index = Number(item.dataset.index);
    // Both indices start equal, so letting go without a change of place ends in `drag-cancel`.
    Object.assign(state, { dragIndex: index, dropIndex: index });
    Object.assign(state, { startX: clientX, startY: clientY, currentX: clientX, currentY: clientY });
  }

  function lift(item: HTMLElement): void {
    copy = liftCopy(item, axis());
    const length = isHorizontal() ? item.offsetWidth : item.offsetHeight;
    state.dragItemHeight = length || options.getItemSize(state.dragIndex);
    state.dragging = true;
    emit('drag-start', state.dragIndex);
  }

  function follow({ clientX, clientY }: Point): void {
    // Has to come first, as `moved` and `findPlace` read the pointer from the state.
    Object.assign(state, { currentX: clientX, currentY: clientY });
    copy?.moveTo(moved());
    findPlace();
    scroller.check();
  }

  function release(event: Event): void {
    if (state.dragging) {
      stopEvent(event);
      const { dragIndex, dropIndex } = state;
      // An item outside the rendered range is no valid target either, and the drag counts as
      // cancelled.
      if (dropIndex !== dragIndex && isRendered(dropIndex)) emit('drag-end', dragIndex, dropIndex);
      else emit('drag-cancel', dragIndex);
    }
    cleanUp();
  }

  let stopFollowingTouch = () => {};

  // Can run at any stage, also when nothing was pressed. The indices become -1 here, so `release`
  // reads and reports them before calling it.
  function cleanUp(): void {
    scroller.stop();
    longPress.stop();
    stopFollowingTouch();
    copy?.remove();
    copy = undefined;
    Object.assign(state, idleDrag());
  }

  let pressedItem: HTMLElement | undefined;
  const longPress = useTimeoutFn(() => pressedItem && lift(pressedItem), LONG_PRESS_MS, { immediate: false });

  function onTouchMove(event: TouchEvent): void {
    const touch = event.touches[0];
    if (!touch) {
      cleanUp();
    } else if (state.dragging) {
      stopEvent(event);
      follow(touch);
    } else {
      // The larger of the two directions counts: 15 and 18 px keep the press alive, 21 px in
      // either one end it.
      const distance = Math.max(
        Math.abs(touch.clientX - state.startX),
        Math.abs(touch.clientY - state.startY),
      );
      if (distance > PRESS_TOLERANCE) cleanUp();
    }
  }

  /** Listens on the element where the touch began: when the list has removed it, the events only arrive there. */
  function followTouch(target: EventTarget): void {
    const listeners = { touchmove: onTouchMove, touchend: release, touchcancel: release };
    const entries = Object.entries(listeners) as [string, (event: Event) => void][];
    for (const [type, listener] of entries) target.addEventListener(type, listener, { passive: false });
    // Replaces itself with an empty function, so that repeated clean-ups find nothing left to
    // remove.
    stopFollowingTouch = () => {
      for (const [type, listener] of entries) target.removeEventListener(type, listener);
      stopFollowingTouch = () => {};
    };
  }

  listenOn<TouchEvent>(
    'touchstart',
    (event) => {
      const item = draggableItem(event.target);
      if (!item || event.touches.length > 1) return;
      stopEvent(event);
      press(item, event.touches[0]!);
      pressedItem = item;
      // The listeners and the timer must come after `press`, whose `cleanUp` would otherwise stop
      // them again.
      followTouch(event.target!);
      longPress.start();
    },
    { target: container, passive: false },
  );

  listenOn<MouseEvent>(
    'mousedown',
    (event) => {
      const item = event.button === 0 ? draggableItem(event.target) : undefined;
      if (!item) return;
      stopEvent(event);
      press(item, event);
      lift(item);
    },
    { target: container },
  );
  // On the document, because the pointer may leave the list during a drag.
  listenOn<MouseEvent>('mousemove', (event) => state.dragging && follow(event), { target: document });
  listenOn('mouseup', (event) => state.dragging && release(event), { target: document });

  // If the number of items changes, the indices are no longer valid.
  watch([options.draggable, container, options.count], cleanUp);
  // The copy hangs in the body of the page and would otherwise outlive the list.
  onScopeDispose(cleanUp);

  return {
    state,
    canDrag: (target: Element) => draggableItem(target) !== undefined,
    isDragging: computed(() => state.dragging),
    itemStyle(index: number) {
      if (!state.dragging || index === state.dragIndex) return undefined;
      // If item 1 of 40 px is dragged to 3, items 2 and 3 slide by -40 px. The others get an empty
      // transform but keep the transition, so they also slide back smoothly.
      const slide = slideOf(index, state);
      const duration = options.dragOptions().animation ?? SLIDE_MS;
      // Caps the slide while the list scrolls: 250 ms become 200, but an `animation` of 100 stays.
      const ms = scroller.isScrolling() ? Math.min(duration, SLIDE_MS_WHILE_SCROLLING) : duration;
      return {
        transform: slide ? `${axis().translate}(${slide}px)` : '',
        transition: `transform ${ms}ms ease`,
      };
    },
  };
}
