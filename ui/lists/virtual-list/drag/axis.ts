/** The names of the properties that a drag reads and changes, by the direction of the list. */
export const axes = {
  vertical: {
    start: 'top',
    end: 'bottom',
    length: 'height',
    scroll: 'scrollTop',
    pointer: 'clientY',
    translate: 'translateY',
    keys: { ArrowUp: -1, ArrowDown: 1 },
  },
  horizontal: {
    start: 'left',
    end: 'right',
    length: 'width',
    scroll: 'scrollLeft',
    pointer: 'clientX',
    translate: 'translateX',
    keys: { ArrowLeft: -1, ArrowRight: 1 },
  },
} as const;

export type Axis = (typeof axes)[keyof typeof axes];
