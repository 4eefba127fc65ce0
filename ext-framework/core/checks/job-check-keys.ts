import type { ProcessMode } from '../../contract/processing';

export interface JobCheckOptions {
  mode?: ProcessMode;
  isRoller: boolean;
  /** Names to leave out of the answer. */
  excluded?: string[];
}

/**
 * Adds the common checks of a job before and after the model's own, in the caller's list. The excluded ones are only left
 * out of the answer.
 */
function addChecks(
  keys: string[],
  { mode, isRoller, excluded = [] }: JobCheckOptions,
  { first = [], last = [], curveModes }: { first?: string[]; last?: string[]; curveModes: string[] },
): string[] {
  const needsPerimeter = mode === 'LASER_CYLINDER' && !isRoller;
  const isCurved = mode !== undefined && curveModes.includes(mode);
  keys.unshift(...(isCurved ? ['curveModel'] : []), ...first, ...(needsPerimeter ? ['rotateMultiple'] : []));
  keys.push(...last);
  return excluded.length > 0 ? keys.filter((key) => !excluded.includes(key)) : keys;
}

const CURVE_MODES = ['CURVE_PROCESS', 'LASER_CYLINDER_CURVED_SURFACE'];

export function processCheckKeys(keys: string[], options: JobCheckOptions): string[] {
  return addChecks(keys, options, {
    first: ['forceUpdate', 'elementCount', 'boundary'],
    last: ['paramsHasSet'],
    curveModes: CURVE_MODES,
  });
}

export function exportCheckKeys(keys: string[], options: JobCheckOptions): string[] {
  return addChecks(keys, options, { first: ['elementCount', 'boundary'], curveModes: CURVE_MODES });
}

/** The custom products of the pad build can be framed wherever they lie. */
export function walkBorderCheckKeys(
  keys: string[],
  options: JobCheckOptions & { isPadBuild: boolean },
): string[] {
  return addChecks(keys, options, {
    first: options.isPadBuild ? [] : ['elementCount', 'boundary'],
    curveModes: ['CURVE_PROCESS'],
  });
}
