/*
 * Keeps the base settings, LR320 labels included, and sets only the framing.
 */
import type { LrGcodeConfig } from '../../../../series/lr/config';
import { frameByDevice } from '../../../../series/lr/frame-power';
import { config as base } from '../../base/config';

export const config = { ...base, framing: frameByDevice } satisfies LrGcodeConfig;
