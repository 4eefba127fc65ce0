import { createTaggedLogger } from '@/common/log';
import { mergeRecords } from '@/common/records';
import type { CanvasContext } from '../../core/canvas-context';
import { generateSvgText, generateSvgTextAsync, type SvgGenerationOptions } from './svg-generation';
import { generatePlainCanvas, generateSvgCanvas } from './svg-pictures';

const log = createTaggedLogger('[svg]');

const GENERATORS = {
  'svg-string': generateSvgText,
  'async-svg-string': generateSvgTextAsync,
  canvas: generateSvgCanvas,
  'canvas-new': generatePlainCanvas,
} as const;

type OutputType = keyof typeof GENERATORS;
type GenerateOptions = SvgGenerationOptions & { outputType?: string };

const SVG_EXPORT_DEFAULTS: SvgGenerationOptions = {
  objs: 'all',
  autoEndEditMode: true,
  sortByZOrder: true,
  getDataOptions: {
    fractionPrecision: 6,
    fillStrokeExportMode: 'as-is',
    tryMergeFillAndStroke: true,
    convertStrokeOversizePath: false,
  },
};

const THUMBNAIL_EXPORT_BASE: GenerateOptions = {
  autoEndEditMode: false,
  sortByZOrder: true,
  getDataOptions: {
    fractionPrecision: 6,
    fillStrokeExportMode: 'as-is',
    fillAlwaysAddStroke: true,
    convertStrokeOversizePath: true,
  },
  unit: 'px',
  bitmapExtra: { enabled: true, sizeMode: 'rendered' },
  outputType: 'async-svg-string',
};

const sizeFit = (least: number, most: number) => ({
  minWidth: least,
  minHeight: least,
  maxWidth: most,
  maxHeight: most,
});

const OBJ_THUMBNAIL_DEFAULTS: GenerateOptions = {
  ...THUMBNAIL_EXPORT_BASE,
  query: [],
  frame: { box: 'content', width: 16, height: 16, scale: 1, padding: 0.5 },
  bitmapExtra: {
    ...THUMBNAIL_EXPORT_BASE.bitmapExtra,
    sizeFit: sizeFit(64, 160),
    urlCache: true,
    urlCacheImgSize: { width: 64, height: 64 },
  },
};

const CANVAS_THUMBNAIL_DEFAULTS: GenerateOptions = {
  ...THUMBNAIL_EXPORT_BASE,
  query: 'all',
  excludeHidden: true,
  frame: { box: 'viewport', scale: 1 },
  bitmapExtra: {
    ...THUMBNAIL_EXPORT_BASE.bitmapExtra,
    renderedScale: 1.5,
    sizeFit: sizeFit(64, 500),
    urlCache: false,
  },
  styleChildren: ['svg * { stroke-width: 0.2px }'],
};

/** Objects with methods, as displays are, come through whole. */
const withDefaults = (defaults: GenerateOptions, options: GenerateOptions) =>
  mergeRecords(defaults, options) as GenerateOptions;

/** The design as SVG, for files and for small pictures. */
export function svgApi(context: CanvasContext) {
  const generate = async <T extends OutputType>({ outputType, ...options }: GenerateOptions) => {
    const known = outputType && Object.hasOwn(GENERATORS, outputType);
    return known
      ? ((await GENERATORS[outputType as T](context, options)) as Awaited<ReturnType<(typeof GENERATORS)[T]>>)
      : null;
  };
  return {
    /** At once, which takes as long as the design is large. */
    exportSVG: (options: SvgGenerationOptions = {}) =>
      generateSvgText(context, withDefaults(SVG_EXPORT_DEFAULTS, options)),
    exportSVGString: (options: SvgGenerationOptions = {}) =>
      generateSvgTextAsync(context, withDefaults(SVG_EXPORT_DEFAULTS, options)),
    /** In the way that `outputType` names; nothing for any other name. */
    _generateSVG: generate,
    exportObjThumbnail: (options: GenerateOptions = {}) =>
      generate(withDefaults(OBJ_THUMBNAIL_DEFAULTS, options)),
    exportCanvasThumbnail(options: GenerateOptions = {}) {
      log.warn('试验性的API，请勿在生产环境中使用');
      return generate(withDefaults(CANVAS_THUMBNAIL_DEFAULTS, options));
    },
  };
}
