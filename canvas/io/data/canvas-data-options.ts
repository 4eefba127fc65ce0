import type { DisplayQueryOptions } from '../../core/canvas-options';
import type { DisplayPathOptions } from '../../displays/display-paths';
import type { FillRule } from '../../geometry/fill-rule';
import type { Matrix } from '../../geometry/types';
import type { DisplayJSON } from '../../vocab/display-json';

/** What a job needs of the design. */
export interface CanvasDataOptions
  extends Pick<
    DisplayQueryOptions,
    'ids' | 'excludeIds' | 'excludeOutSide' | 'outSideRange' | 'excludeNoVisiblePainted' | 'excludeHidden'
  > {
  /** Accepted, and without effect: how finely a shape is painted follows from its size. */
  vectorScaleNum?: number;
  /** Pixels of pictures and of filled shapes. */
  imageData?: boolean;
  /** Outlines of the shapes that get no pixels. */
  path?: boolean;
  pathOptions?: DisplayPathOptions;
  /** Filled shapes get outlines in place of pixels. */
  vectorAsNoFill?: boolean;
  /** Filled shapes get outlines beside their pixels. */
  exportVectorPathWhenFill?: boolean;
  clearSelected?: boolean;
  autoEndEditMode?: boolean;
  /** Cuts the transparent borders of pictures off. */
  trimImage?: boolean;
  /** Applied in the world, to copies. */
  prependMatrix?: Matrix;
  /** Writes RGBA pixels elsewhere; its answer, the path of a file, stands in the record. */
  dataImageExport?(pixels: Uint8ClampedArray): Promise<unknown>;
  /** The same for the text of an outline. */
  dataPathExport?(path: string): Promise<unknown>;
}

/** The opaque part of a painted picture, in pixels; nothing when it shows nothing. */
export interface TrimBound {
  top: number | null;
  left: number | null;
  /** Exclusive. */
  right: number | null;
  /** Inclusive. */
  bottom: number | null;
}

/** What a record says beyond the display's own one. */
export interface ExtraData {
  imgData?: Uint8ClampedArray;
  /** In pixels. */
  oWidth?: number;
  oHeight?: number;
  imageData?: ImageData | null;
  bound?: TrimBound;
  path?: string;
  /** Of the outline. */
  fillRule?: FillRule;
  /** What an export function answered. */
  extraPath?: unknown;
}

/** A display as jobs read it: its record, where it really lies in the world, and its pixels or its outline. */
export type CanvasDataRecord = DisplayJSON & ExtraData & { width: number; height: number };
