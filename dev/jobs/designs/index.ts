/*
 * Gathers the sample designs into one read-only list with a fixed order.
 */
import type { SampleDesign } from './design';
import { drawing } from './drawing';
import { photo } from './photo';
import { relief } from './relief';
import { rotary } from './rotary';
import { shapes } from './shapes';
import { text } from './text';

export const sampleDesigns: readonly SampleDesign[] = [shapes, text, photo, drawing, rotary, relief];
