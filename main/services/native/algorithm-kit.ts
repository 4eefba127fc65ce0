import { withTimeout } from '@/common/timing';
import type { AlgorithmKit, KitPath } from '@/ext-framework/contract/algorithm-kit';
import { toAppPath } from '../../bridge/app-home';
import { createLogger } from '../../bridge/logger';
import { joinPath } from '../file/file-paths';
import { nativeClient } from '../native-client';
import { type KitAnswer, kitCalls } from './algorithm-kit-calls';

const logger = createLogger('[AlgorithmKit]');

/** They write pictures of a job, by names that the next job's have, too. */
const drawings = /^(svgJsonToPng|sliceImage|cropCanvasElementsWithMask|bitmap_.*)$/;
/** A kit that never answers must not keep the next job for good. */
const LATE_MS = 90_000;

/** The phone's kernels for images, marks, G-code and print files. */
export class AlgorithmKitClient
  extends nativeClient('xwasm', kitCalls, { events: 'ignore' })
  implements AlgorithmKit
{
  /** What was given up, and is still being drawn. */
  private late: Promise<unknown> = Promise.resolve();

  /** A kit that takes too long is given up but draws on: the next job would be burnt with the pictures of this one. */
  override readonly request = async <T = unknown>(
    method: string,
    params: unknown = {},
    timeout?: number,
  ): Promise<T> => {
    const call = { service: this.serviceName, method, params, timeout };
    if (!drawings.test(method)) return this.middleCenter.request<T>(call);
    await this.late;
    let onAnswer = () => {};
    const drawn = new Promise<void>((resolve) => {
      onAnswer = resolve;
    });
    try {
      return await this.middleCenter.request<T>({ ...call, onAnswer });
    } catch (error) {
      this.late = Promise.all([this.late, withTimeout(drawn, LATE_MS).catch(() => undefined)]);
      throw error;
    }
  };

  /** Nothing has to be armed on the phone. */
  async activeGcodeGenerate(): Promise<'success'> {
    return 'success';
  }

  /** Widens or narrows cut paths, file by file, by what the beam takes away. */
  async kerf({
    kerfData,
    dstDir,
  }: Parameters<AlgorithmKit['kerf']>[0]): Promise<{ code: number } | undefined> {
    try {
      let code = 0;
      for (const { id, kerfDistance } of kerfData) {
        const file = joinPath(toAppPath(dstDir), `${id}.svg`);
        const answer = await this.dilatePathSync(file, kerfDistance, file);
        code ||= answer.code;
      }
      return { code };
    } catch (error) {
      logger.error('kerf error', error);
      return undefined;
    }
  }

  /** The kit's functions by the names that extensions use; other names answer nothing. */
  async zqmHandle(
    name: string,
    { paths, ...options }: { paths: KitPath[]; [name: string]: unknown },
  ): Promise<KitAnswer | undefined> {
    const path = (wanted: string) => paths.find(({ attributeName }) => attributeName === wanted)?.value ?? '';
    if (name === 'svgsJsonToPngSync') {
      return this.svgJsonToPng({ svgJsonPath: path('jsonPath'), pngDir: path('pngDir') });
    }
    if (name === 'GCodeTimeEstimateSync') {
      const { settingType: type, WorkingType: workingType, motionVersion } = options;
      return this.estimatedTime({ inputDir: path('gcodePath'), type, workingType, motionVersion });
    }
    return undefined;
  }
}
