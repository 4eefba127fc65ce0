/**
 * The font files of the app. One variable file contains all weights. The brand's own font has a separate licence, so Inter
 * is used instead.
 */

import interItalic from '@fontsource-variable/inter/files/inter-latin-wght-italic.woff2?url';
import { latinFontFile } from '@ovd/ui';
import type { FontFaceRecord } from './font-face-loader';

function face(family: string, weight: number, extra: Partial<FontFaceRecord> = {}): FontFaceRecord {
  return { family, style: 'normal', weight, src: `url(${latinFontFile})`, ...extra };
}

const VEREL = 'CS Verel Sans';
const METRICS = { ascentOverride: '90%', descentOverride: '20%' };

export const interFaces = [400, 500, 700].map((weight) => face('Inter', weight));

export const verelFaces = [
  face(VEREL, 300),
  face(VEREL, 400, METRICS),
  face(VEREL, 400, { style: 'italic', src: `url(${interItalic})` }),
  face(VEREL, 500, METRICS),
  face(VEREL, 700, METRICS),
  face(VEREL, 900),
];

export const monogramFaces = [face('verelsans-light', 300)];
