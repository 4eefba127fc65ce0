const BLANK_IMAGE = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7';

/** The state of a lazily loaded element, stored as `_lazy`. */
export interface LazyState {
  src: string;
  /** "background-image" to set that instead of `src`. */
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
  /** How often an address is tried before it counts as broken. */
  attempt: number;
  throttleWait: number;
  /** May change the state of an element before it is loaded. */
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
