import { formatTime } from '@/common/local-time';
import { compileTemplate } from '../template';
import type { JobDataParser } from './data-parser';
import type { BoundingRect, ProcessParams, WalkBorderParams } from './types';

/** What job preparation reads of a model's process configuration; records are keyed by processing mode. */
export interface JobProcessConfig {
  timeConfig?(processMode: string, power: unknown): unknown;
  /** The side at which the job's size grows until it contains all of the job. */
  preview?: { extendDirection?: Partial<Record<string, string>> };
  /** The kit's function for curved jobs, if it isn't the usual one. */
  curveFunction?: string;
  walkBorder?: {
    defaultWalkBorderParams?: Partial<Record<string, WalkBorderParams>>;
    /** What the user may set, for the pages that ask for it. */
    default?: unknown;
  };
}

export interface NoteOptions {
  /** The laser power of the device. */
  power?: unknown;
  version: string;
  algorithmVersion?: string;
}

/** The comments and first commands of every program. */
export const GCODE_NOTE_TEMPLATE = `# date=\${time}
# version=\${version}
# algorithmVersion=\${algorithmVersion}
# gc={"size":{"w":\${size.w},"h":\${size.h}}}
# gc={"offset":{"x":\${offset.x},"y":\${offset.y}}}
# gc={"start":{"x":\${start.x},"y":\${start.y}}}
# gc=\${gc}
# timeConfig=\${timeConfig}
G90
G0 F3000
`;
const renderNote = compileTemplate(GCODE_NOTE_TEMPLATE);

/** Puts the note before the program's head, and answers the note. */
export function buildGcodeNote(
  parser: JobDataParser,
  config: JobProcessConfig,
  options: NoteOptions,
): string {
  const { source, boundingRect, platform } = parser;
  const { params } = source;
  extendSize(params, config.preview?.extendDirection?.[params.processMode], boundingRect);

  const { size, offset, start } = params;
  const timeConfig = config.timeConfig?.(params.processMode, options.power);
  const note = renderNote({
    time: formatTime(platform.now(), 'YYYY_MM_DD_HH_mm_ss'),
    version: options.version,
    algorithmVersion: options.algorithmVersion,
    size: { w: rounded(Math.abs(size.w)), h: rounded(Math.abs(size.h)) },
    offset: { x: rounded(offset.x), y: rounded(offset.y) },
    start: { x: rounded(Math.abs(start.x)), y: Math.abs(start.y).toFixed(4) },
    gc: JSON.stringify(axisNote(params)),
    timeConfig: timeConfig && JSON.stringify(timeConfig),
  });
  source.prefixGCodeHead(note);
  platform.logger.info('current gcode note', note);
  return note;
}

/** Changes the size in the manifest, too. */
function extendSize({ size }: ProcessParams, direction: string | undefined, content: BoundingRect): void {
  const right = content.left + content.width;
  const bottom = content.top + content.height;
  if (direction === 'right' && size.w < right) size.w = right;
  if (direction === 'bottom' && size.h < bottom) size.h = bottom;
}

function axisNote({ id, transform, rotateMultiple }: ProcessParams) {
  const [first, second] = transform ?? [];
  if (!first || !second) throw new Error('The job has no axis transform.');
  return {
    id: id || undefined,
    keys: [first.targetKey.toLowerCase(), second.targetKey.toLowerCase()],
    rm: rounded(rotateMultiple ?? 1, 2),
  };
}

const rounded = (value: number, digits = 4) => Number(value.toFixed(digits));
