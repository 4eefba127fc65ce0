/*
 * Keeps the elements that wait for their picture and loads each one when it is in view. Window
 * events, throttled, and an intersection observer start a pass over the queue, and every visible
 * element then begins an attempt. The picture is fetched by a detached `Image` first, and the
 * element gets the address only after that has loaded. Success or the last failure takes the
 * element out of the queue, and an empty queue needs no window listeners.
 */
import { nextTick } from 'vue';
import { BLANK_IMAGE, type LazyOptions, type LazyState, lazyLoadDefaults } from './lazy-options';
import { LoadedImageCache } from './loaded-image-cache';

export type LazyElement = HTMLElement & { _lazy?: LazyState };

export const lazyOptions: LazyOptions = { ...lazyLoadDefaults };

const loadedImages = new LoadedImageCache();
const queue = new Set<LazyElement>();
let isPassDue = false;
let isListening = false;

/** Notices when an element's page or tab is shown again, as that causes no scroll or resize event. */
let appearance: IntersectionObserver | undefined;

function isVisible(element: HTMLElement): boolean {
  // An element without layout, as under `display: none`, has a rectangle of zeros, which the test
  // below would count as visible.
  if (element.getClientRects().length === 0) return false;
  const { top, bottom, left, right } = element.getBoundingClientRect();
  return top < innerHeight && bottom >= 0 && left < innerWidth && right >= 0;
}

function throttledPass(): void {
  // Events during the wait add nothing, so a burst of scrolling ends in one pass per
  // `throttleWait`.
  if (isPassDue) return;
  isPassDue = true;
  setTimeout(() => {
    isPassDue = false;
    passOverAll();
  }, lazyOptions.throttleWait);
}

/** In the capture phase, the window gets the scroll events of every container. */
function listen(wanted: boolean): void {
  if (wanted === isListening) return;
  isListening = wanted;
  for (const event of lazyOptions.events) {
    // The browser finds a listener by its type, function and `capture`, so both calls must agree
    // on these.
    if (wanted) window.addEventListener(event, throttledPass, { passive: true, capture: true });
    else window.removeEventListener(event, throttledPass, { capture: true });
  }
}

async function visibilityPass(element: LazyElement): Promise<void> {
  await nextTick();
  // The element may have left the queue during `nextTick`, and its state is read only now to get
  // the latest address.
  if (queue.has(element) && isVisible(element)) startAttempt(element, element._lazy!);
}

function passOverAll(): void {
  for (const element of queue) void visibilityPass(element);
}

function show(element: LazyElement, address: string): void {
  if (element._lazy!.arg === 'background-image') element.style.backgroundImage = `url("${address}")`;
  else element.setAttribute('src', address);
}

function succeed(element: LazyElement, lazy: LazyState): void {
  lazy.state = 'success';
  show(element, lazy.src);
  removeFromQueue(element);
  // The new picture may have another size and so move waiting elements into view.
  passOverAll();
}

function fail(element: LazyElement, lazy: LazyState): void {
  lazy.state = 'error';
  if (lazy.error) show(element, lazy.error);
  removeFromQueue(element);
}

function startAttempt(element: LazyElement, lazy: LazyState): void {
  // Passes overlap, and the lock keeps a second one from starting another fetch while one is
  // running.
  if (lazy.attemptLock) return;
  lazy.attemptLock = true;
  lazy.currentAttempt += 1;

  if (loadedImages.has(lazy.src)) {
    succeed(element, lazy);
    lazy.attemptLock = false;
    return;
  }
  if (lazy.loading) {
    show(element, lazy.loading);
    passOverAll();
  }

  const image = new Image();
  lazy.preloadImage = image;
  // The element may have been removed, or have a new address by now.
  const isCurrent = () => queue.has(element) && element._lazy === lazy;
  image.onload = () => {
    lazy.attemptLock = false;
    loadedImages.add(lazy.src);
    if (isCurrent()) succeed(element, lazy);
  };
  image.onerror = () => {
    // The lock has to go first, or `startAttempt` below would return at once.
    lazy.attemptLock = false;
    if (!isCurrent()) return;
    // With `attempt` at 2, the first error leaves `currentAttempt` at 1 and tries again; the
    // second one fails.
    if (lazy.currentAttempt >= lazy.attempt) fail(element, lazy);
    else startAttempt(element, lazy);
  };
  image.src = lazy.src;
}

export function addToQueue(element: LazyElement, src: string, arg: string | undefined): void {
  const lazy: LazyState = {
    src,
    arg,
    currentAttempt: 0,
    state: 'pending',
    attemptLock: false,
    loading: element.getAttribute('lazy-loading') ?? lazyOptions.loading,
    error: element.getAttribute('lazy-error') ?? lazyOptions.error,
    attempt: Number(element.getAttribute('lazy-attempt') ?? lazyOptions.attempt),
  };
  // A new object for each address lets `isCurrent` ignore the late result of a former one.
  element._lazy = lazy;
  show(element, BLANK_IMAGE);
  lazyOptions.filter?.(lazy);

  queue.add(element);
  listen(true);
  appearance ??= new IntersectionObserver(passOverAll);
  appearance.observe(element);
  void visibilityPass(element);
}

export function removeFromQueue(element: LazyElement): void {
  queue.delete(element);
  appearance?.unobserve(element);
  if (queue.size === 0) listen(false);
}

/** Checks again whether a waiting element is visible. */
export function checkInQueue(element: LazyElement): void {
  void visibilityPass(element);
}
