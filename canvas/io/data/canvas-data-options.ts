import type { DisplayQueryOptions } from '../../core/canvas-options';
import type { DisplayPathOptions } from '../../displays/display-paths';
import type { FillRule } from '../../geometry/fill-rule';
import type { Matrix } from '../../geometry/types';
import type { DisplayJSON } from '../../vocab/display-json';

/** What a job wants to know about the design. */
export interface CanvasDataOptions
  extends Pick<
    DisplayQueryOptions,
    'ids' | 'excludeIds' | 'excludeOutSide' | 'outSideRange' | 'excludeNoVisiblePainted' | 'excludeHidden'
  > {
  /** Has no effect, but is still accepted. A shape's size decides how finely it is painted. */
  vectorScaleNum?: number;
  /** Adds the pixels of pictures and filled shapes. */
  imageData?: boolean;
  /** Adds the outlines of shapes without pixels. */
  path?: boolean;
  pathOptions?: DisplayPathOptions;
  /** Treats filled shapes as outlines. */
  vectorAsNoFill?: boolean;
  /** Adds outlines to the pixels of filled shapes. */
  exportVectorPathWhenFill?: boolean;
  clearSelected?: boolean;
  autoEndEditMode?: boolean;
  /** Cuts off the transparent borders of pictures. */
  trimImage?: boolean;
  /** Applied to copies, in world coordinates. */
  prependMatrix?: Matrix;
  /** Stores the RGBA pixels elsewhere. Its result, such as the path of a file, is put into the record. */
  dataImageExport?(pixels: Uint8ClampedArray): Promise<unknown>;
  /** The same for the path text of an outline. */
  dataPathExport?(path: string): Promise<unknown>;
}

/** The opaque part of a painted picture, in pixels. All values are null if the picture shows nothing. */
export interface TrimBound {
  top: number | null;
  left: number | null;
  /** The first column that is no longer part of it. */
  right: number | null;
  /** The last row that is part of it. */
  bottom: number | null;
}

/** What a record has in addition to the display's own. */
export interface ExtraData {
  imgData?: Uint8ClampedArray;
  /** In pixels. */
  oWidth?: number;
  oHeight?: number;
  imageData?: ImageData | null;
  bound?: TrimBound;
  path?: string;
  /** The fill rule of the outline. */
  fillRule?: FillRule;
  /** The result of an export function. */
  extraPath?: unknown;
}

/** A display in the form for jobs: its record, its real place in the world, and its pixels or outline. */
export type CanvasDataRecord = DisplayJSON & ExtraData & { width: number; height: number };
