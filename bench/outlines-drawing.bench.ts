/*
 * Times `preprocess` on a large DXF text against the `dxf` library. Both start from the raw text
 * in each run, so reading it counts on both sides.
 */
import { Helper } from 'dxf';
import { largeDrawing } from '@/main/hotfix/workers/dxf/dxf-samples';
import { preprocess } from '@/main/hotfix/workers/dxf/preprocess';
import type { Bench } from './measure';

export const bench: Bench = {
  title: 'a DXF drawing of 5 MB as joined outlines against a library that only writes its SVG',
  limit: 3.5,
  rounds: 5,
  prepare() {
    const text = largeDrawing(5_000_000);
    return { baseline: () => new Helper(text).toSVG(), subject: () => preprocess(text) };
  },
};
