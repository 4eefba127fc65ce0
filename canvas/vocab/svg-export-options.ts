/** A plain SVG export; its transforms are relative to the viewport. */
export const defaultSvgExportOptions = {
  objs: 'all',
  autoEndEditMode: true,
  sortByZOrder: true,
  getDataOptions: {
    fractionPrecision: 6,
    fillStrokeExportMode: 'as-is',
    textExportMode: 'path',
    tryMergeFillAndStroke: true,
    convertStrokeOversizePath: false,
  },
} as const;

/**
 * Both thumbnail presets below spread this object, so a change here reaches them unless they set
 * the field themselves. `getDataOptions` is the same object in all three.
 */
export const baseSvgGenerateOptions = {
  autoEndEditMode: false,
  sortByZOrder: true,
  getDataOptions: {
    fractionPrecision: 6,
    fillStrokeExportMode: 'as-is',
    fillAlwaysAddStroke: true,
    textExportMode: 'path',
    convertStrokeOversizePath: true,
  },
  unit: 'px',
  outputType: 'async-svg-string',
  bitmapExtra: { enabled: true, sizeMode: 'rendered' },
} as const;

/** The limits for pictures in thumbnails, in pixels. */
const sizesTo = (maximum: number) =>
  ({ minWidth: 64, minHeight: 64, maxWidth: maximum, maxHeight: maximum }) as const;

/**
 * `bitmapExtra` is spread again because the outer spread would otherwise lose `enabled` and
 * `sizeMode` to the new object. `sizesTo(160)` limits each side to 64 to 160 pixels.
 */
export const objectThumbnailOptions = {
  ...baseSvgGenerateOptions,
  query: [],
  frame: { box: 'content', width: 16, height: 16, scale: 1, padding: 0.5 },
  bitmapExtra: {
    ...baseSvgGenerateOptions.bitmapExtra,
    sizeFit: sizesTo(160),
    urlCache: true,
    urlCacheImgSize: { width: 64, height: 64 },
  },
} as const;

/**
 * Unlike the object preset, the frame has no width or height of its own, and pictures may reach
 * 500 pixels a side.
 */
export const canvasThumbnailOptions = {
  ...baseSvgGenerateOptions,
  query: 'all',
  excludeHidden: true,
  frame: { box: 'viewport', scale: 1 },
  bitmapExtra: {
    ...baseSvgGenerateOptions.bitmapExtra,
    renderedScale: 1.5,
    sizeFit: sizesTo(500),
    urlCache: false,
  },
  styleChildren: ['svg * { stroke-width: 0.2px }'],
} as const;
