/*
 * Passes `afterWork` the state to watch: frames count as well as jobs.
 */
import { afterWork } from '@/ext-framework/core/runs/after-work';
import type { SabloMaxDevice } from '../device/sablo-max-device';

export const afterJob = (ext: SabloMaxDevice, then: () => void): void =>
  afterWork(ext, () => ext.isInProcessing, then);
