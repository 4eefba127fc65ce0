import { commandNumber } from '../../command-number';
import type { JobDataParser } from '../../job/data-parser';
import { round3 } from '../../job/element-values';
import { GcodeFileLayout } from '../../job/file-layout';
import type { SliceKit } from '../../job/generator-data-parser';
import type { ProcessElement } from '../../job/types';
import type { DeviceInfo } from '../../strategies/transforms';
import { AXIS_END, laserOffJumpFeed, levelMove, zMove } from './z-move';

export interface SliceTools {
  readonly fs: { exists(path: string): Promise<boolean> };
  readonly zqm: SliceKit;
}

const FOLDER = GcodeFileLayout.originalDataPath;

/** Replaces every relief of the manifest by its layers, which the machine burns one below the other. */
export async function genReliefData(
  parser: JobDataParser,
  tools: SliceTools,
  deviceInfo: DeviceInfo,
): Promise<void> {
  await parser.finishImgSave();
  const { source } = parser;
  const jumpFeed = laserOffJumpFeed(deviceInfo);
  const reliefs = source.elements.filter(({ processingType = '' }) =>
    ['RELIEF', 'INTAGLIO'].includes(processingType),
  );
  let layer = source.elements.length;
  parser.descent = 0;
  for (const relief of reliefs) {
    const hasImages = relief.processingType === 'RELIEF';
    if (hasImages) await sliceImage(relief, tools);
    layer++;
    const { slices, descent } = makeSliceElementsData(relief, { layer, hasImages, jumpFeed });
    // A relief with a height of its own doesn't begin where the head stands.
    if (relief.customZ === undefined) parser.descent = Math.max(parser.descent, descent);
    for (const slice of slices) source.updateElementData(slice, true, false);
  }
  source.filterElementData(reliefs.map(({ id }) => id!));
}

/**
 * Without a layer, the job would end as if the relief were burnt. With a fraction of one, the head would never go back up.
 */
function sliceCount({ sliceNumber }: ProcessElement): number {
  const count = Math.floor(commandNumber(sliceNumber, 'sliceNumber'));
  if (count < 1) throw new Error('The relief has no layers.');
  return count;
}

/** The kit doesn't report its failures, so the files are checked: a missing layer would not be burnt. */
async function sliceImage(relief: ProcessElement, { fs, zqm }: SliceTools): Promise<void> {
  const { id, filename } = relief;
  const count = sliceCount(relief);
  await zqm.sliceImage(count, FOLDER + filename, FOLDER.slice(0, -1), id!);
  const files = Array.from({ length: count }, (_, at) => `${FOLDER}${id}-${at + 1}.png`);
  const present = await Promise.all(files.map((file) => fs.exists(file)));
  if (present.includes(false)) throw new Error('The relief could not be cut into layers.');
}

interface SliceOptions {
  layer: number;
  /** Every layer has an image of its own; otherwise all burn the same one. */
  hasImages: boolean;
  jumpFeed: number;
}

/** Makes the layers of a relief. The last one takes the head back up. */
function makeSliceElementsData(relief: ProcessElement, { layer, hasImages, jumpFeed }: SliceOptions) {
  const { id, head = '', tail = '', processDirection, zAxisMove, customZ = 0 } = relief;
  // Otherwise every further layer would begin at the surface again.
  const furtherHead = head.replace(levelMove(customZ, jumpFeed), '');
  const count = sliceCount(relief);
  const step = round3(commandNumber(relief.zDecline, 'zDecline'));
  const angle = Number(relief.processAngle ?? 0);
  const slices: ProcessElement[] = [];
  let descent = 0;
  for (let slice = 1; slice <= count; slice++) {
    const element = {
      ...relief,
      id: `${id}-${slice}`,
      head: slice > 1 ? furtherHead : head,
      tail,
      layer_id: layer,
      merge_id: slice,
      filename: hasImages ? `${id}-${slice}.png` : `${id}.png`,
      processDirection: { ...processDirection!, angle: (slice * angle) % 360 },
    };
    if (zAxisMove && slice > 1 && (slice - 1) % Number(relief.zLayers) === 0) {
      descent += step;
      element.head = goDown(furtherHead, zMove(['G91', `G0Z-${step}F600`, 'G90'], jumpFeed));
    }
    if (slice === count) element.tail += zMove(['G91', `G0Z${round3(descent)}F600`, 'G90'], jumpFeed);
    slices.push(element);
  }
  // With a step below 0, the last move would press the head into the material.
  if (descent < 0 || descent > (customZ > 0 ? customZ : AXIS_END))
    throw new Error(`The head can't go down ${round3(descent)} mm.`);
  return { slices, descent: round3(descent) };
}

/** Puts the move after the head, but before what the machine repeats by itself. */
function goDown(head: string, move: string): string {
  const block = head.indexOf('G104 P');
  return block < 0 ? head + move : head.slice(0, block) + move + head.slice(block);
}
