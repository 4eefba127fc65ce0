import { createTaggedLogger } from '@/common/log';
import { mergeRecords } from '@/common/records';
import type { CanvasContext } from '../../core/canvas-context';
import {
  canvasThumbnailOptions,
  defaultSvgExportOptions,
  objectThumbnailOptions,
} from '../../vocab/svg-export-options';
import { paintFinished } from '../shots/finished-copies';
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

/** Merges options. Objects with methods, such as displays, are kept as they are. */
const withDefaults = (defaults: GenerateOptions, options: GenerateOptions) =>
  mergeRecords(defaults, options) as GenerateOptions;

/** The design as SVG, for files and small pictures. */
export function svgApi(context: CanvasContext) {
  const generate = async <T extends OutputType>({ outputType, ...options }: GenerateOptions) => {
    const known = outputType && Object.hasOwn(GENERATORS, outputType);
    return known
      ? ((await GENERATORS[outputType as T](context, options)) as Awaited<ReturnType<(typeof GENERATORS)[T]>>)
      : null;
  };
  return {
    /** Synchronous, so a large design blocks the page. */
    exportSVG: (options: SvgGenerationOptions = {}) =>
      generateSvgText(context, withDefaults(defaultSvgExportOptions, options)),
    exportSVGString: (options: SvgGenerationOptions = {}) =>
      generateSvgTextAsync(context, withDefaults(defaultSvgExportOptions, options)),
    /** Generates the format in `outputType`. Undefined for an unknown one. */
    _generateSVG: generate,
    _generateSVGString: (options: SvgGenerationOptions = {}) => generateSvgText(context, options),
    _generateSVGStringAsync: (options: SvgGenerationOptions = {}) => generateSvgTextAsync(context, options),
    _generateSVGAsCanvas: (options: SvgGenerationOptions = {}) => generateSvgCanvas(context, options),
    _generateSVGAsCanvasNew: (options: SvgGenerationOptions = {}) => generatePlainCanvas(context, options),
    exportObjThumbnail: (options: GenerateOptions = {}) =>
      generate(withDefaults(objectThumbnailOptions, options)),
    exportCanvasThumbnail(options: GenerateOptions = {}) {
      log.warn('试验性的API，请勿在生产环境中使用');
      const given = withDefaults(canvasThumbnailOptions, options);
      if (given.query !== 'all') return generate(given);
      // The displays already are in the right order. During an edit, their numbers may be different.
      return paintFinished(context, (query) => generate({ ...given, query, sortByZOrder: false }));
    },
  };
}
