import { Helper } from 'dxf';
import { type ProcessedPath, processPath } from '../kernels/process-path';
import { assertFewShapes } from './block-copies';
import { DxfToSvgConverter } from './dxf-to-svg';
import { millimetresPerUnit } from './units';

/** Which reader takes the drawing. */
export const DxfReader = { OLD: 'OLD', NEW: 'NEW' } as const;
export type DxfReader = (typeof DxfReader)[keyof typeof DxfReader];

export interface DxfRequest {
  /** A file is read by the worker itself, which spares the page a large text. */
  text: string | Blob;
  options?: {
    parser?: DxfReader;
    /** The largest gap between two lines that still become one, in units of the SVG. */
    precision?: number;
    /** Has the SVG come without its content, for the same reason. */
    isFrameOnly?: boolean;
  };
}

export interface DxfResult {
  /** Empty for a text that is no drawing. */
  svg: string;
  res: ProcessedPath[];
  /** Millimetres of a unit of the SVG. */
  unitScale: number;
}

/** A drawing as SVG, and its outlines ready to be placed. */
export async function preprocess(request: string | DxfRequest): Promise<DxfResult> {
  const { text: source, options = {} }: DxfRequest =
    typeof request === 'string' ? { text: request } : request;
  const text = source instanceof Blob ? await textOf(source) : source;
  if (typeof text !== 'string') throw new Error('There is no drawing to read');
  const { svg, unitScale } = options.parser === DxfReader.NEW ? renderByReader(text) : convert(text);
  const res = processPath(svg, options.precision || 0);
  return { svg: options.isFrameOnly ? svg.replace(/<g[ >].*<\/g>/s, '') : svg, res, unitScale };
}

/** Old drawings have names in the code page of their computer. As UTF-8 different ones would become the same. */
async function textOf(file: Blob): Promise<string> {
  const bytes = await file.arrayBuffer();
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    // Nobody sees the names, and here each byte has a sign of its own.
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
