/*
 * Builds wavy lines and a row of diamonds as relative paths, and exports them as a sample for the
 * roller attachment.
 */
import { filled, outline, type SampleDesign } from './design';

const WAVES = 8;
const LEFT = 30;
const LENGTH = 20;

/**
 * Each `t` mirrors the curve before it, so bumps alternate up and down: 16 halves of 10 mm make
 * 160 mm.
 */
const wave = (y: number) => `M${LEFT} ${y}q${LENGTH / 4} -12 ${LENGTH / 2} 0${'t10 0'.repeat(2 * WAVES - 1)}`;

const diamonds = Array.from(
  { length: WAVES },
  (_, at) => `M${LEFT + 15 + at * LENGTH} 66l4 7l-4 7l-4 -7z`,
).join('');

/** A band around a cup that turns on rollers. */
export const rotary: SampleDesign = {
  title: 'Rotary',
  mode: 'LASER_CYLINDER',
  settings: { pathPlanning: 'auto', rotaryAttachmentType: 'roller' },
  items: [
    ...[50, 54, 94, 98].map((y) =>
      outline(`wave${y}`, wave(y), 'VECTOR_ENGRAVING', { power: 60, speed: 40 }),
    ),
    filled('diamonds', diamonds, { power: 80, speed: 100 }),
  ],
};
