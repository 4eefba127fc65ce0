/*
 * Runs outline work in a worker and passes each request to the function that calculates it. The
 * SVG operations wait for the path geometry kit before they calculate, while the zero offset path
 * starts without it.
 */
import { loadPathGeometryKit } from '@/canvas/kit/path-kit';
import { generateOutline, uniteSvgs } from './kernels/outlines';
import { ReqIdWorkerRpc, replyingWith } from './req-id-rpc';
import { genVectorZeroOffsetPath, type VectorDisplay } from './vector-path';

/** In square units of the document. */
const SMALLEST_AREA = 1;

const operations = {
  genVectorZeroOffsetPath: ({ vectorDisplays }: { vectorDisplays: VectorDisplay[] }) =>
    genVectorZeroOffsetPath(vectorDisplays),
  async getRemoveSmallAreaSvg({ svg }: { svg: string }) {
    await loadPathGeometryKit();
    // Differs from `genVectorCloseSvg` only in the fixed offset of 0.
    return generateOutline(svg, 0, SMALLEST_AREA);
  },
  async genVectorCloseSvg({ svg, offset }: { svg: string; offset: number }) {
    await loadPathGeometryKit();
    return generateOutline(svg, offset, SMALLEST_AREA);
  },
  async getUniteResult({ svgList }: { svgList: string[] }) {
    await loadPathGeometryKit();
    return uniteSvgs(svgList);
  },
};
export type OutlineOperations = typeof operations;

const rpc = new ReqIdWorkerRpc();
rpc.setup(replyingWith(rpc, operations));
