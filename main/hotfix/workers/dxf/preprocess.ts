import { Helper } from 'dxf';
import { type ProcessedPath, processPath } from '../kernels/process-path';
import { assertFewShapes } from './block-copies';
import { DxfToSvgConverter } from './dxf-to-svg';
import { millimetresPerUnit } from './units';

/** The library that reads the drawing. */
export const DxfReader = { OLD: 'OLD', NEW: 'NEW' } as const;
export type DxfReader = (typeof DxfReader)[keyof typeof DxfReader];

/** In millimetres. Many programs write only four decimals, also in inches, so the ends of lines don't meet exactly. */
const SMALLEST_GAP = 0.005;

export interface DxfRequest {
  /** A file is read by the worker, so that the page doesn't have to load a large text. */
  text: string | Blob;
  options?: {
    parser?: DxfReader;
    /** The largest gap at which two lines are still joined, in units of the SVG. */
    precision?: number;
    /** Returns the SVG without its content, so that the page doesn't get a large text. */
    isFrameOnly?: boolean;
  };
}

export interface DxfResult {
  /** Empty if the text is no drawing. */
  svg: string;
  res: ProcessedPath[];
  /** The size of the SVG's unit in millimetres. */
  unitScale: number;
}

/** Converts a drawing to SVG, and returns its outlines ready to be placed on the canvas. */
export async function preprocess(request: string | DxfRequest): Promise<DxfResult> {
  const { text: source, options = {} }: DxfRequest =
    typeof request === 'string' ? { text: request } : request;
  const text = source instanceof Blob ? await textOf(source) : source;
  if (typeof text !== 'string') throw new Error('There is no drawing to read');
  const { svg, unitScale } = options.parser === DxfReader.NEW ? renderByReader(text) : convert(text);
  const res = processPath(svg, Math.max(options.precision || 0, SMALLEST_GAP / unitScale));
  return { svg: options.isFrameOnly ? svg.replace(/<g[ >].*<\/g>/s, '') : svg, res, unitScale };
}

/**
 * In old drawings, names are stored in the code page of their computer. Read as UTF-8, different names could become the
 * same.
 */
async function textOf(file: Blob): Promise<string> {
  const bytes = await file.arrayBuffer();
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    // The names are never shown. It only matters that this encoding has a different character for each byte.
    return new TextDecoder('windows-1252').decode(bytes);
  }
}

function convert(text: string) {
  return { svg: new DxfToSvgConverter().parse(text), unitScale: 1 };
}

function renderByReader(text: string) {
  const helper = new Helper(text);
  assertFewShapes(helper.parsed);
  return { svg: helper.toSVG(), unitScale: millimetresPerUnit(helper.parsed.header.insUnits) };
}
