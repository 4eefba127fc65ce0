/*
 * Takes over the sabloMax settings, with `framing` after the spread so that it wins.
 */
import type { LrGcodeConfig } from '../../../../series/lr/config';
import { frameByDevice } from '../../../../series/lr/frame-power';
import { config as sabloMax } from '../../sablomax/config';

export const config = { ...sabloMax, framing: frameByDevice } satisfies LrGcodeConfig;
