/*
 * Shares the area and process objects of the base; only the templates differ.
 */
import type { MarrelGcodeConfig } from '../../../../series/marrel/config';
import { config as base } from '../../base/config';
import { templates } from './templates';

export const config: MarrelGcodeConfig = { ...base, templates };
