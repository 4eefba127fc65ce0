import type { CanvasDisplay, CanvasHelper } from './canvas-helper';
import type { UvElementContext } from './element-context';
import { type Frame, reachesFrame } from './frame-cut';
import type { Place } from './kit-pictures';

const isWhole = (place: Partial<Place>): place is Place =>
  [place.x, place.y, place.width, place.height].every(Number.isFinite);

/** In mm. The phone calculates the places anew each time, with small differences. */
const SAME_PLACE = 0.01;

type StoredPlaces = ReadonlyMap<string, readonly number[]>;

/** Where the displays of a project lie. */
export const storedPlaces = (canvas: ReadonlyMap<string, CanvasDisplay>): StoredPlaces =>
  new Map([...canvas].map(([id, { x, y, width, height }]) => [id, [x, y, width, height].map(Number)]));

export const areSamePlaces = (before: StoredPlaces, now: StoredPlaces): boolean =>
  before.size === now.size &&
  [...before].every(([id, place]) => {
    const found = now.get(id);
    return found && !place.some((value, at) => Math.abs(value - found[at]!) > SAME_PLACE);
  });

/** Where the elements of a design lie, and where on the plate they are printed. */
export class DesignPlaces {
  private readonly places = new Map<string, Promise<Place>>();
  /** The sum of the left and the right edge of a mirrored design. */
  private edges?: number;

  constructor(
    private readonly canvas: Pick<CanvasHelper, 'getObjPlace'>,
    private readonly frame: Frame,
  ) {}

  /** The place of an element with everything that is visible of it. It has to be drawn for that, but only once. */
  readonly placeOf = (id: string): Promise<Place> => {
    const place = this.places.get(id) ?? this.canvas.getObjPlace(id);
    this.places.set(id, place);
    return place;
  };

  /** The size of several elements together. */
  async sizeOf(ids: readonly string[]): Promise<Pick<Place, 'width' | 'height'>> {
    const places: Place[] = [];
    for (const id of ids) places.push(await this.placeOf(id));
    const reach = (edge: 'x' | 'y', size: 'width' | 'height') =>
      Math.max(...places.map((place) => place[edge] + place[size])) -
      Math.min(...places.map((place) => place[edge]));
    return { width: reach('x', 'width'), height: reach('y', 'height') };
  }

  /** Mirrors the part of the design that the frame shows about its own middle, so that it stays where it lies. */
  async mirror(ids: readonly string[]): Promise<void> {
    const places: Place[] = [];
    for (const id of ids) {
      const place = await this.placeOf(id);
      if (reachesFrame(place, this.frame)) places.push(place);
    }
    if (!places.length) return;
    const left = Math.min(...places.map(({ x }) => x));
    const right = Math.max(...places.map(({ x, width }) => x + width));
    const { width } = this.frame;
    this.edges = width ? Math.max(left, 0) + Math.min(right, width) : left + right;
  }

  /** The area that is printed: within the frame, and for a mirrored design only the part that the frame has shown. */
  get printed(): Frame {
    const { edges, frame } = this;
    if (edges === undefined || !frame.width) return frame;
    const left = Math.max(edges - frame.width, 0);
    return { ...frame, left, width: Math.min(edges, frame.width) - left };
  }

  toPlate(place: Place): Place {
    return this.edges === undefined ? place : { ...place, x: this.edges - place.x - place.width };
  }

  /** The elements that reach into the frame. Mostly their boxes tell that, so that they needn't be drawn. */
  async withinFrame(contexts: readonly UvElementContext[]): Promise<UvElementContext[]> {
    const isInside = (place: Place) => reachesFrame(place, this.frame);
    const inside: UvElementContext[] = [];
    for (const context of contexts) {
      const { key, canvasData } = context;
      const { x, y, width, height } = canvasData;
      const box = { x, y, width, height };
      if ((isWhole(box) && isInside(box)) || isInside(await this.placeOf(key))) inside.push(context);
    }
    return inside;
  }
}
