/*
 * Turns displays of the canvas into the text of an SVG document. A plan is made first: it finds
 * the displays, measures the box around them and derives the frame, but converts nothing yet. The
 * plan's generator then converts one display at a time, and a writer turns each element into text
 * and counts it. Conversion also fills the plan's list of definitions, so this list is complete
 * only once the generator has run to its end. The synchronous and the asynchronous function share
 * all of this and differ only in waiting and pausing.
 */
import { createTaggedLogger } from '@/common/log';
import type { CanvasContext } from '../../core/canvas-context';
import type { DisplayQueryOptions } from '../../core/canvas-options';
import { type DisplayQuery, resolveDisplays } from '../../core/resolve-displays';
import { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import type { Display } from '../../displays/display';
import { calcObjsBounds } from '../../displays/display-bounds';
import { boundsToRect, rectsOverlap } from '../../geometry/rects';
import type { Rect } from '../../geometry/types';
import { whenComplete } from '../output-displays';
import { type BitmapExtraOptions, SvgPictures } from './bitmap-thumbnails';
import { displayToSvg } from './display-elements';
import type { SvgDataOptions } from './svg-data-options';
import { computeSvgFrame, type SvgFrame, type SvgFrameOptions } from './svg-frame';
import {
  renderSvgDocument,
  type SvgContent,
  type SvgDocumentProps,
  type SvgElementRecord,
  type SvgTemplateFunction,
  serializeSvgNode,
} from './svg-writer';

const log = createTaggedLogger('[svg]');

/** The longest time without a pause for other work. */
const LONGEST_STRETCH_MS = 60;

export interface SvgGenerationOptions {
  /** The displays to export. One of `query` and `objs` is needed. */
  query?: DisplayQuery;
  /**
   * Used only if `query` is missing.
   */
  objs?: DisplayQuery;
  queryOpts?: DisplayQueryOptions;
  excludeHidden?: boolean;
  /**
   * Lowest first, so that higher displays are painted over lower ones. Otherwise the order of the
   * query's result is kept.
   */
  sortByZOrder?: boolean;
  autoEndEditMode?: boolean;
  /**
   * With a box other than "content", displays that don't touch it are left out. A rectangle is in
   * the view's coordinates.
   */
  frame?: SvgFrameOptions & { box?: 'content' | 'viewport' | Rect };
  unit?: string;
  getDataOptions?: SvgDataOptions;
  bitmapExtra?: BitmapExtraOptions;
  svgProps?: Record<string, unknown>;
  styleChildren?: readonly string[];
  template?: SvgTemplateFunction;
  /** Only for pictures: paints the parts of groups separately. */
  recurseDrawGroup?: boolean;
}

export interface GeneratedSvg {
  data: string;
  /** The number of displays of each type. */
  objTypeCounts: Map<string, number>;
}

export interface SvgPart {
  display: Display;
  element: SvgElementRecord;
}

/** A document before its elements are written. */
export interface SvgPlan {
  /**
   * Can be run through only once. A second pass needs a new plan.
   */
  parts: Generator<SvgPart>;
  frame: SvgFrame;
  props: SvgDocumentProps;
  template?: SvgTemplateFunction;
  /** Filled while the parts are generated. */
  defsChildren: SvgElementRecord[];
  pictures?: SvgPictures;
}

/** Finds the displays and computes the document's size. The parts are generated one by one on request. */
export function planSvg(context: CanvasContext, options: SvgGenerationOptions): SvgPlan {
  const { autoEndEditMode = false, frame: frameOptions = {}, unit = 'mm', bitmapExtra } = options;
  // Has to come before the search and the measuring, so that both see the design as it is after
  // the edit.
  if (autoEndEditMode) context.modes.finishCurMode();
  const displays = findDisplays(context, options);
  const box = documentBox(context, displays, frameOptions);
  const frame = computeSvgFrame(box, frameOptions);
  const defsChildren: SvgElementRecord[] = [];
  // The list comes last, so one given by the caller is replaced. Otherwise the definitions would
  // miss the document.
  const dataOptions = { relativeObj: context.view, ...options.getDataOptions, defsChildren };
  // A box made from the displays' own bounds touches them all, so the test for each display can be
  // saved.
  const isWhole = (frameOptions.box ?? 'content') === 'content';
  const { svgProps, styleChildren, template } = options;
  const size = { contentWidth: frame.width, contentHeight: frame.height, viewBox: frame.viewBox };
  return {
    parts: svgParts(context, displays, dataOptions, isWhole ? undefined : box),
    frame,
    props: { content: '', ...size, svgProps, styleChildren, unit },
    template,
    defsChildren,
    pictures: bitmapExtra?.enabled ? new SvgPictures(bitmapExtra, frame.viewScale) : undefined,
  };
}

function findDisplays(context: CanvasContext, options: SvgGenerationOptions): Display[] {
  const query = options.query ?? options.objs;
  let displays = query ? resolveDisplays(context, query, options.queryOpts) : [];
  if (options.excludeHidden) displays = displays.filter(({ visible }) => visible);
  return options.sortByZOrder ? displays.sort((one, other) => one.zOrder - other.zOrder) : displays;
}

/**
 * For a given rectangle the least side shrinks as the scale grows: at a scale of 4 it is 0.25,
 * which becomes 1 in the output. Below a scale of 1 it stays 1.
 */
function documentBox(
  { view }: CanvasContext,
  displays: Display[],
  { box = 'content', scale = 1 }: NonNullable<SvgGenerationOptions['frame']>,
): Rect {
  // A single thin line: the printed picture should only be as high as the line, but browsers can't paint less than a pixel.
  if (typeof box === 'object') return atLeast(1 / Math.max(1, scale), box);
  if (box === 'viewport') return atLeast(1, { x: 0, y: 0, width: view.worldWidth, height: view.worldHeight });
  const bounds = boundsToRect(calcObjsBounds(displays, { withStroke: true, relativeObj: view }));
  // Without finite bounds, the document shows one unit at the origin.
  return atLeast(1, Number.isFinite(bounds.x) ? bounds : { x: 0, y: 0, width: 0, height: 0 });
}

/**
 * Grows to the right and downwards only, as the corner stays.
 */
const atLeast = (side: number, { x, y, width, height }: Rect): Rect => ({
  x,
  y,
  width: Math.max(side, width),
  height: Math.max(side, height),
});

function* svgParts(
  { view }: CanvasContext,
  displays: Display[],
  options: SvgDataOptions,
  area: Rect | undefined,
): Generator<SvgPart> {
  for (const display of displays) {
    // The asynchronous export pauses between parts, so a display can be destroyed after it was
    // found.
    if (display.destroyed || (area && !touches(display, area, view))) continue;
    try {
      const element = displayToSvg(display, options);
      if (element) yield { display, element };
    } catch (error) {
      // A display that can't be converted is missing from the text and the counts, and the loop
      // goes on with the next one.
      log.warn('ignore error when iterate SVG', error);
    }
  }
}

function touches(display: Display, area: Rect, relativeObj: CanvasContext['view']): boolean {
  const { x, y, width, height } = boundsToRect(calcObjsBounds([display], { withStroke: true, relativeObj }));
  return rectsOverlap(x, y, width, height, area.x, area.y, area.width, area.height);
}

/** Builds the text of a document part by part. */
class SvgTextWriter {
  private readonly texts: string[] = [];
  private readonly counts = new Map<string, number>();

  constructor(private readonly plan: SvgPlan) {}

  add({ display, element }: SvgPart): void {
    const { pictures } = this.plan;
    // The addresses must be replaced before the next step, which fixes the element as text.
    if (pictures && display instanceof BitmapDisplay) replacePictures(element, pictures.urlOf(display));
    this.texts.push(serializeSvgNode(element));
    this.counts.set(display.type, (this.counts.get(display.type) ?? 0) + 1);
  }

  /**
   * Call it after the last part. The definitions stand before the elements in the text, but are
   * collected while those are generated.
   */
  finish(): GeneratedSvg {
    const { props, template } = this.plan;
    const content = defsText(this.plan) + this.texts.join('');
    return { data: renderSvgDocument({ ...props, content }, template), objTypeCounts: this.counts };
  }
}

export function defsText({ defsChildren }: SvgPlan): string {
  return defsChildren.length > 0 ? `<defs>${serializeSvgNode(defsChildren)}</defs>` : '';
}

function replacePictures(element: SvgElementRecord, url: string): void {
  // Sets a new object instead of changing the old attributes, which may be used elsewhere.
  for (const image of imagesIn(element)) image.attrs = { ...image.attrs, 'xlink:href': url };
}

/**
 * Searches nested elements at any depth. Text and missing children contain no pictures, and the
 * search doesn't go below an `image`.
 */
function imagesIn(node: SvgContent | undefined): SvgElementRecord[] {
  if (!node || typeof node === 'string') return [];
  if (Array.isArray(node)) return node.flatMap(imagesIn);
  const element = node as SvgElementRecord;
  return element.tag === 'image' ? [element] : imagesIn(element.children);
}

export function generateSvgText(context: CanvasContext, options: SvgGenerationOptions): GeneratedSvg {
  const plan = planSvg(context, options);
  const writer = new SvgTextWriter(plan);
  for (const part of plan.parts) writer.add(part);
  return writer.finish();
}

/**
 * Like `generateSvgText`, but waits for all pictures and makes pauses for other work. The design must not change meanwhile.
 */
export async function generateSvgTextAsync(
  context: CanvasContext,
  options: SvgGenerationOptions,
): Promise<GeneratedSvg> {
  const { now } = context.services;
  await whenComplete(findDisplays(context, options));
  // Planned only after the wait, because the bounds are measured here.
  const plan = planSvg(context, options);
  const writer = new SvgTextWriter(plan);
  let started = now();
  for (const part of plan.parts) {
    writer.add(part);
    // The clock is read only between parts. If each takes 25 ms, the pause comes after the third,
    // at 75 ms. A single slow part can't be interrupted.
    if (now() - started <= LONGEST_STRETCH_MS) continue;
    // A timer lets the browser handle input and paint. Awaiting a resolved promise wouldn't.
    await new Promise((resolve) => setTimeout(resolve, 0));
    // Read again after the pause, so that time spent on other work doesn't count.
    started = now();
  }
  return writer.finish();
}
