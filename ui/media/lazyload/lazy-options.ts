const BLANK_IMAGE = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7';

/** What one lazily loaded element carries as `_lazy`. */
export interface LazyState {
  src: string;
  /** "background-image" in place of the element's `src`. */
  arg?: string;
  state: 'pending' | 'success' | 'error';
  currentAttempt: number;
  attemptLock: boolean;
  loading?: string;
  error?: string;
  attempt: number;
  preloadImage?: HTMLImageElement;
}

export interface LazyOptions {
  events: string[];
  loading: string;
  error: string;
  /** How often an address is fetched before it counts as broken. */
  attempt: number;
  throttleWait: number;
  /** May change the record of an element before it is loaded. */
  filter?: (state: LazyState) => void;
}

export const lazyLoadDefaults: LazyOptions = {
  events: ['scroll', 'wheel', 'mousewheel', 'resize', 'animationend', 'transitionend', 'touchmove'],
  loading: BLANK_IMAGE,
  error: BLANK_IMAGE,
  attempt: 2,
  throttleWait: 300,
};

export { BLANK_IMAGE };
