import type { Container } from 'pixi.js';
import { sleep, succeeds, withTimeout } from '@/common/timing';
import type { CanvasModes } from '../core/canvas-context';
import { orderStep } from '../core/display-order';
import type { GroupEntry } from '../core/tables';
import { getMaskObject } from '../displays/bitmap/bitmap-mask';
import type { Display } from '../displays/display';
import { matrixIn } from '../displays/transforms';
import { matrixToArray } from '../geometry/matrix';
import { approxEqual } from '../geometry/numbers';
import type { DisplayJSON } from '../vocab/display-json';

/** What stands for several displays: a parametric component. */
export type Composed = Display & {
  getOutputElements(): Display[];
  flattenToJSON(
    container: Container,
    options: { releaseComponent: boolean; texture: boolean },
  ): DisplayJSON[];
};

export const isComposed = (display: Display): display is Composed => 'getOutputElements' in display;

/** What machines and files get: of a component its parts. */
export function flattenOutputElements(displays: readonly Display[]): Display[] {
  return displays.flatMap((display) => (isComposed(display) ? display.getOutputElements() : display));
}

/** Until their pictures are there, displays may have no size, and some painters take them as they are. */
export const whenComplete = (displays: readonly Display[]): Promise<unknown> =>
  Promise.all(flattenOutputElements(displays).map((display) => display.asyncRenderComputeTask()));

/** The parts as displays of their own, where they are: also between what lies below the component and above it. */
export function releasedRecords(component: Composed, container: Container): DisplayJSON[] {
  const parts = component.flattenToJSON(container, { releaseComponent: true, texture: true });
  const step = orderStep(parts.length);
  return parts.map((part, at) => ({ ...part, zOrder: component.zOrder + at * step }));
}

/** Released, the parts of a component have left its group, which may be what hid them. */
export const hideWithGroup = (parts: DisplayJSON[], group?: GroupEntry): DisplayJSON[] =>
  group?.visible === false ? parts.map((part) => ({ ...part, visibleState: false })) : parts;

/** What a text, a picture and a component tell of themselves. */
type Unfinished = Display & {
  isCoarse?: boolean;
  isPictureMissing?: boolean;
  isFontMissing?: boolean;
  waitForFont?(): Promise<void>;
  isIncomplete?: boolean;
  complete?(): Promise<void>;
};

/** An empty text, as a plate may have, needs none. */
const lacksFont = (part: Unfinished): boolean => !!part.isFontMissing && part.isVaild();

/** Milliseconds: a network that says nothing would keep a job waiting without end. */
const FONT_LIMIT = 60_000;

/**
 * What a job has to wait for, if anything: made while a font is still loading, it would lack the texts, or have those of
 * before. One that failed, perhaps for want of a network, is loaded once more.
 */
export function loadingFonts(displays: readonly Display[]): Promise<unknown> | undefined {
  const texts = flattenOutputElements(displays).filter(lacksFont);
  const components = displays.filter((component: Unfinished) => component.isIncomplete);
  if (texts.length + components.length === 0) return undefined;
  const late: Unfinished[] = [...texts, ...components];
  const loading = late.map((display) => display.waitForFont?.() ?? display.complete?.());
  // What has arrived changes the components around it a moment later.
  const settled = Promise.all(loading).then(() => sleep(0));
  return succeeds(withTimeout(settled, FONT_LIMIT));
}

/** A job must not be half of the old design. */
const designChanged = () => new Error('The design was changed while it was read');

export function assertUnchanged(displays: readonly Display[]): void {
  if (displays.some(({ destroyed }) => destroyed)) throw designChanged();
}

/** What selecting a display may leave of noise in its transform. */
const SAME_STATE = 1e-4;

/** Where a display lay when it was read, and how it was made. */
export interface ReadDisplay {
  display: Display;
  state: number[];
  layer?: string;
}

export function noteRead(display: Display, view: Container): ReadDisplay {
  const { width, height } = display.getLocalBounds();
  const kind = [display.isFill, !!getMaskObject(display)].map(Number);
  const state = [...matrixToArray(matrixIn(display, view)), width, height, ...kind];
  return { display, state, layer: display.layerTag };
}

/**
 * Jobs end an edit before they read the design. One that has begun meanwhile may hold a part of it, as the mask of a photo:
 * what that hides would be made, too.
 */
export function assertNoEdit({ curSubEditMode }: Pick<CanvasModes, 'curSubEditMode'>): void {
  if (curSubEditMode) throw designChanged();
}

/** One part would be made as and where it was, and the next as it is now. */
export function assertStillAsRead(read: readonly ReadDisplay[], view: Container): void {
  assertUnchanged(read.map(({ display }) => display));
  const isChanged = read.some(({ display, state, layer }) => {
    const now = noteRead(display, view);
    return now.layer !== layer || now.state.some((value, at) => !approxEqual(value, state[at]!, SAME_STATE));
  });
  if (isChanged) throw designChanged();
}

/** Of what a component is computed from, something is not there: the name on a plate, for one. */
export function assertComplete(displays: readonly Display[]): void {
  if (displays.some((display: Unfinished) => display.isIncomplete))
    throw new Error('A font or a picture of a component is not there');
}

/**
 * No machine may make a photo from the small copy that stands in for it on the canvas, nor leave out a photo that can't
 * be read or a text whose font is nowhere.
 */
export function assertWhole(displays: readonly Display[]): void {
  assertUnchanged(displays);
  assertComplete(displays);
  const parts: Unfinished[] = flattenOutputElements(displays);
  if (parts.some(({ isCoarse }) => isCoarse === true))
    throw new Error('The effects of a picture could not be computed');
  if (parts.some(({ isPictureMissing }) => isPictureMissing)) throw new Error('A picture could not be read');
  if (parts.some(lacksFont)) throw new Error('The font of a text is not there');
}
