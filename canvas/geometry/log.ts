/*
 * Creates the one tagged logger that this module exports for use.
 */
import { createTaggedLogger } from '@/common/log';

export const log = createTaggedLogger('[path]');
