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
      generateSvgText(context, withDefaults(defaultSvgExportOptions, options)),
    exportSVGString: (options: SvgGenerationOptions = {}) =>
      generateSvgTextAsync(context, withDefaults(defaultSvgExportOptions, options)),
    /** In the way that `outputType` names; nothing for any other name. */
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
      // They come in their order. The numbers may be those of an edit that goes on.
      return paintFinished(context, (query) => generate({ ...given, query, sortByZOrder: false }));
    },
  };
}
