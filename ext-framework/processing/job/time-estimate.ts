import type { AlgorithmKit } from '../../contract/algorithm-kit';

export interface EstimateOptions {
  /** The device's setting type. */
  id?: number;
  workingType?: unknown;
  useNewMotionVersion?: boolean;
}

/** The kit's estimate for a program in seconds, or -1 if it gives none. */
export async function estimateProgram(
  kit: Pick<AlgorithmKit, 'zqmHandle'>,
  path: string,
  { id: settingType, workingType, useNewMotionVersion }: EstimateOptions,
): Promise<{ isDone: boolean; time: number }> {
  const result = await kit.zqmHandle('GCodeTimeEstimateSync', {
    paths: [{ attributeName: 'gcodePath', isAbsolutePath: false, value: path }],
    settingType,
    motionVersion: useNewMotionVersion ? 1 : 0,
    ...(typeof workingType === 'number' && { WorkingType: workingType }),
  });
  return { isDone: result?.code === 0, time: typeof result?.time === 'number' ? result.time : -1 };
}
