import type { ValueOf } from '@/common/value-set';

/** Where the strips of colour are printed that keep the nozzles moist. */
export const StripPosition = {
  none: 'none',
  left: 'left',
  right: 'right',
  bilateral: 'left-right',
} as const;
export type StripPosition = ValueOf<typeof StripPosition>;

/** Millimetres, as all lengths here. */
export const STRIP_WIDTH = 8;
/** Between the strip and the design. */
const STRIP_GAP = 4;
/** From the edge of the film to where the printer begins. */
const FILM_EDGE = 12;

export function stripWidths(position = 'none'): [left: number, right: number] {
  const widthAt = (side: string) => (position.split('-').includes(side) ? STRIP_WIDTH : 0);
  return [widthAt('left'), widthAt('right')];
}

/** Printers take two decimals. A negative length is rounded away from zero. */
const cut = (length: number) => Math.floor(length * 100) / 100;

interface FilmPlace {
  frameWidth: number;
  imageWidth?: number;
  stripPosition?: string;
  /** Differs between printers. */
  edge?: number;
}

/** Where on the film the printer begins with the design, which is centred, and with the strips. */
export function placeOnFilm({
  frameWidth,
  imageWidth = 0,
  stripPosition = 'none',
  edge = FILM_EDGE,
}: FilmPlace) {
  const margin = cut((frameWidth - imageWidth) / 2);
  const ownStrip = stripPosition === 'left' ? STRIP_WIDTH : 0;
  const isOnMargin = stripPosition === 'right' || stripPosition === 'none';
  return {
    printOffset: edge + (isOnMargin ? margin : 0),
    printOffsetColorStrip: margin >= STRIP_WIDTH ? margin : cut(margin - STRIP_GAP + ownStrip),
  };
}
