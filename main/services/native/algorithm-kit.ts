import type { AlgorithmKit, KitPath } from '@/ext-framework/contract/algorithm-kit';
import { toAppPath } from '../../bridge/app-home';
import { createLogger } from '../../bridge/logger';
import { joinPath } from '../file/file-paths';
import { nativeClient } from '../native-client';
import { type KitAnswer, kitCalls } from './algorithm-kit-calls';

const logger = createLogger('[AlgorithmKit]');

/** The phone's kernels for images, marks, G-code and print files. */
export class AlgorithmKitClient
  extends nativeClient('xwasm', kitCalls, { events: 'ignore' })
  implements AlgorithmKit
{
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
