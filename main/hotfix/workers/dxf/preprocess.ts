import { Helper, type HelperEntity } from 'dxf';
import { type ProcessedPath, processPath } from '../kernels/process-path';
import { DxfToSvgConverter, MOST_SHAPES } from './dxf-to-svg';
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

/** The library copies blocks until there is no memory left. One that holds itself counts as endless. */
function assertFewShapes({ blocks, entities }: Helper['parsed']): void {
  const contents = new Map(blocks.map((block) => [block.name, block.entities]));
  const counts = new Map<string, number>();
  const countOf = (list: HelperEntity[]): number =>
    list.reduce((sum, { type, block, rowCount = 1, columnCount = 1 }) => {
      if (type !== 'INSERT') return sum + 1;
      // No copies of an endless block would be no number, which hides all others.
      if (!(rowCount > 0 && columnCount > 0)) return sum;
      return sum + rowCount * columnCount * (1 + countOfBlock(block ?? ''));
    }, 0);
  const countOfBlock = (name: string): number => {
    if (!counts.has(name)) {
      counts.set(name, Number.POSITIVE_INFINITY);
      counts.set(name, countOf(contents.get(name) ?? []));
    }
    return counts.get(name)!;
  };
  if (countOf(entities) - entities.length > MOST_SHAPES)
    throw new Error('The drawing repeats a block too often');
}
