import type { Container } from 'pixi.js';
import { isSameData, pickFields } from '@/common/plain-data';
import type { PlainRecord } from '@/common/records';
import { sleep, succeeds, withTimeout } from '@/common/timing';
import type { CanvasModes } from '../core/canvas-context';
import { orderStep } from '../core/display-order';
import type { GroupEntry } from '../core/tables';
import { getMaskObject } from '../displays/bitmap/bitmap-mask';
import { neutralImageAttributes } from '../displays/bitmap/image-attributes';
import type { Display } from '../displays/display';
import { matrixIn } from '../displays/transforms';
import { matrixToArray } from '../geometry/matrix';
import { approxEqual } from '../geometry/numbers';
import type { DisplayJSON } from '../vocab/display-json';

/** A component, which consists of several displays. */
export type Composed = Display & {
  getOutputElements(): Display[];
  flattenToJSON(
    container: Container,
    options: { releaseComponent: boolean; texture: boolean },
  ): DisplayJSON[];
};

export const isComposed = (display: Display): display is Composed => 'getOutputElements' in display;

/** The displays for machines and files. A component is replaced by its parts. */
export function flattenOutputElements(displays: readonly Display[]): Display[] {
  return displays.flatMap((display) => (isComposed(display) ? display.getOutputElements() : display));
}

/** Waits until all displays are complete: without their pictures some have no size, or would be painted unfinished. */
export const whenComplete = (displays: readonly Display[]): Promise<unknown> =>
  Promise.all(flattenOutputElements(displays).map((display) => display.asyncRenderComputeTask()));

/** The parts of a component as displays of their own, at the same place and between the same neighbours in the order. */
export function releasedRecords(component: Composed, container: Container): DisplayJSON[] {
  const parts = component.flattenToJSON(container, { releaseComponent: true, texture: true });
  const step = orderStep(parts.length);
  return parts.map((part, at) => ({ ...part, zOrder: component.zOrder + at * step }));
}

/** Released parts leave their component's group. If that was hidden, the parts have to be hidden themselves. */
export const hideWithGroup = (parts: DisplayJSON[], group?: GroupEntry): DisplayJSON[] =>
  group?.visible === false ? parts.map((part) => ({ ...part, visibleState: false })) : parts;

/** Members of texts, pictures and components that tell what is still missing. */
type Unfinished = Display & {
  isCoarse?: boolean;
  isPictureMissing?: boolean;
  isFontMissing?: boolean;
  waitForFont?(): Promise<void>;
  isIncomplete?: boolean;
  complete?(): Promise<void>;
};

/** An empty text needs no font. */
const lacksFont = (part: Unfinished): boolean => !!part.isFontMissing && part.isVaild();

/** In milliseconds. Without a limit, a job could wait forever for a network that doesn't answer. */
const FONT_LIMIT = 60_000;

/**
 * What a job has to wait for, if anything. Without waiting for a font, it would lack texts or contain old ones. A font that
 * has failed, perhaps without a network, is tried once more.
 */
export function loadingFonts(displays: readonly Display[]): Promise<unknown> | undefined {
  const texts = flattenOutputElements(displays).filter(lacksFont);
  const components = displays.filter((component: Unfinished) => component.isIncomplete);
  if (texts.length + components.length === 0) return undefined;
  const late: Unfinished[] = [...texts, ...components];
  const loading = late.map((display) => display.waitForFont?.() ?? display.complete?.());
  // Components are rebuilt a moment after their fonts have arrived.
  const settled = Promise.all(loading).then(() => sleep(0));
  return succeeds(withTimeout(settled, FONT_LIMIT));
}

/** Ends the job, which would otherwise contain a part of the old design and a part of the new one. */
const designChanged = () => new Error('The design was changed while it was read');

export function assertUnchanged(displays: readonly Display[]): void {
  if (displays.some(({ destroyed }) => destroyed)) throw designChanged();
}

/** Selecting a display may change its transform by rounding errors up to this. */
const SAME_STATE = 1e-4;

/** The host may set the address of a photo at any time, which changes nothing that is seen. */
const { currentUrl: _url, ...effects } = neutralImageAttributes();

/** The fields that a user can change without moving the display. */
const LOOK = ['layerTag', 'displayStyle', ...Object.keys(effects)];

/** The state of a display when it was read. */
export interface ReadDisplay {
  display: Display;
  state: number[];
  look: PlainRecord;
}

export function noteRead(display: Display, view: Container): ReadDisplay {
  const { width, height } = display.getLocalBounds();
  const kind = [display.isFill, display.visible, !!getMaskObject(display)].map(Number);
  const state = [...matrixToArray(matrixIn(display, view)), width, height, ...kind];
  return { display, state, look: pickFields(display as unknown as PlainRecord, LOOK) };
}

/**
 * Fails if an edit is going on. Jobs end the edit before they read the design, so it was begun meanwhile. It may have taken
 * something off the design, such as a photo's mask, and the hidden part of the photo would be engraved, too.
 */
export function assertNoEdit({ curSubEditMode }: Pick<CanvasModes, 'curSubEditMode'>): void {
  if (curSubEditMode) throw designChanged();
}

/** Fails if a display has changed since it was read. The job would mix the old design with the new one. */
export function assertStillAsRead(read: readonly ReadDisplay[], view: Container): void {
  assertUnchanged(read.map(({ display }) => display));
  const isChanged = read.some(({ display, state, look }) => {
    const now = noteRead(display, view);
    const isMoved = now.state.some((value, at) => !approxEqual(value, state[at]!, SAME_STATE));
    return isMoved || !isSameData(now.look, look);
  });
  if (isChanged) throw designChanged();
}

/** Fails if a component lacks a font or a picture, such as the name on a plate. */
export function assertComplete(displays: readonly Display[]): void {
  if (displays.some((display: Unfinished) => display.isIncomplete))
    throw new Error('A font or a picture of a component is not there');
}

/**
 * Fails if a job would be incomplete: a photo whose effects have only reached its small copy, a photo that can't be read, or
 * a text without its font.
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
