import { withTimeout } from '@/common/timing';
import type { AlgorithmKit, KitPath } from '@/ext-framework/contract/algorithm-kit';
import { toAppPath } from '../../bridge/app-home';
import { createLogger } from '../../bridge/logger';
import { joinPath } from '../file/file-paths';
import { nativeClient } from '../native-client';
import { type KitAnswer, kitCalls } from './algorithm-kit-calls';

const logger = createLogger('[AlgorithmKit]');

/** These calls write pictures of a job, under the same names as those of the next job. */
const drawings = /^(svgJsonToPng|sliceImage|cropCanvasElementsWithMask|bitmap_.*)$/;
/** How long the next job waits at most, as a kit may never answer. */
const LATE_MS = 90_000;

/** The phone's functions for images, marks, G-code and print files. */
export class AlgorithmKitClient
  extends nativeClient('xwasm', kitCalls, { events: 'ignore' })
  implements AlgorithmKit
{
  /** Settles when the kit has finished the drawings that the app has given up. */
  private late: Promise<unknown> = Promise.resolve();

  /**
   * When a drawing takes too long, the app gives it up, but the kit goes on. It might overwrite the pictures of the next
   * job, so that job's drawings wait.
   */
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

  /** On the phone nothing has to be activated. */
  async activeGcodeGenerate(): Promise<'success'> {
    return 'success';
  }

  /** Widens or narrows the cut paths in each file to make up for the width of the beam. */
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

  /** The kit's functions under the names that extensions use. Unknown names return undefined. */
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
