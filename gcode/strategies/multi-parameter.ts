/*
 * Expands a design that is burnt in several passes. The first parameter set of a kind stands for
 * the elements already there; each later set yields a copy of every element of that kind, with a
 * new id and its own display under that id. The context gets new lists in place of the old ones,
 * and a job without a second set is left as it is.
 */
import { uuid } from '@/common/ids';
import type { GenerateContext, MultiParameter } from '../context';
import { GeneratorLogger } from '../generator-logger';
import { LIGHT_SOURCE_WEIGHTS, type LightSourceWeights } from '../job/arrange';
import { processingOf } from '../job/component-parts';
import type { JobDataParser } from '../job/data-parser';
import type { CanvasElement, DisplayProcessing, ParameterRecord } from '../job/types';

type PassKind = 'bitmap' | 'engrave' | 'score';

/** What a pass takes from its parameter set. */
const PASS_FIELDS: Readonly<Record<PassKind, readonly string[]>> = {
  bitmap: [
    'dpi',
    'power',
    'powerMinMaxRange',
    'repeat',
    'dotDuration',
    'bitmapMode',
    'processingLightSource',
    'label',
    'frequency',
    'bitmapScanMode',
  ],
  engrave: [
    'power',
    'speed',
    'repeat',
    'processingLightSource',
    'label',
    'frequency',
    'density',
    'bitmapEngraveMode',
    'dotDuration',
    'bitmapScanMode',
  ],
  score: ['power', 'speed', 'repeat', 'processingLightSource', 'label', 'frequency'],
};

const BLUE_FIRST_WEIGHTS: LightSourceWeights = { ...LIGHT_SOURCE_WEIGHTS, blue: 10, red: 20 };

/** Adds a display for every further pass over a design's displays, after all that are there. */
export function handleMultiParameter(ctx: GenerateContext, dataParser: JobDataParser): void {
  const passes = ctx.processingOptions?.multiParameter ?? {};
  const isMultiple = [passes.bitmap, passes.engrave, passes.score].some((sets) => sets && sets.length > 1);
  GeneratorLogger.info(`current canvas is ${isMultiple ? '' : 'not '}multi parameter`);
  if (!isMultiple) return;
  if (passes.priority === 'blue') dataParser.lightSourceWeights = BLUE_FIRST_WEIGHTS;

  const { canvasData, deviceData } = ctx;
  // Copied, because the new displays are added to this map while the original is still being read.
  const displays = new Map(deviceData.displays);
  const added = canvasData.flatMap((element) =>
    furtherPasses(element, passes).map((parameters, at) => {
      const id = uuid();
      displays.set(id, passDisplay(processingOf(element, deviceData.displays), parameters));
      // `at` counts from 0 and the first set was sliced off, so three sets give copies with passes
      // 2 and 3.
      return { ...element, id, pass: at + 2 };
    }),
  );
  ctx.canvasData = [...canvasData, ...added];
  ctx.deviceData = { ...deviceData, displays };
}

function furtherPasses({ type, isFill }: CanvasElement, passes: MultiParameter): ParameterRecord[] {
  const kind = type === 'BITMAP' ? 'bitmap' : isFill ? 'engrave' : 'score';
  const sets = passes[kind]?.slice(1) ?? [];
  return sets.map((set) => {
    // A field that the set lacks is still listed, as undefined, and so overwrites the first pass's
    // value in `passDisplay`.
    const fields = PASS_FIELDS[kind].map((field) => [field, set[field]]);
    return { ...Object.fromEntries(fields), value: set.processingLightSource };
  });
}

function passDisplay(display: DisplayProcessing | undefined, parameters: ParameterRecord): DisplayProcessing {
  const type = display?.processingType ?? '';
  const set = display?.data[type];
  const { customize: own, official } = set?.parameter ?? {};
  const first = (set?.materialType === 'official' && official) || own;
  // An element without a display ends here as well, so `display` is defined below.
  if (!set || !first) throw new Error('A display of a job with several passes has no parameters.');
  const customize = { ...first, ...parameters };
  // Restores the speed that an engrave or score set without one has just overwritten. Bitmap sets
  // don't list `speed`, so theirs is kept anyway.
  customize.speed ??= first.speed;
  const parameter = { ...set.parameter, customize };
  const data = { ...display!.data, [type]: { ...set, materialType: 'customize', parameter } };
  return { ...display!, data };
}
