import { log } from './log';

/** How finely curves are cut into lines, for everything that draws or samples them. */
export const GlobalCurveSettings = {
  adaptive: true,
  /** The longest segment, in length units. */
  maxLength: 10,
  minSegments: 50,
  maxSegments: 2048,
  epsilon: 0.0001,
};

const ADJUSTABLE = ['maxLength', 'minSegments', 'maxSegments'] as const;
export type AdjustableCurveSettings = Partial<Record<(typeof ADJUSTABLE)[number], number>>;

export function getGlobalCurveSettings(): Required<AdjustableCurveSettings> {
  const { maxLength, minSegments, maxSegments } = GlobalCurveSettings;
  return { maxLength, minSegments, maxSegments };
}

/** Takes over the values that are numbers above 0. */
export function setGlobalCurveSettings(settings: AdjustableCurveSettings): void {
  for (const name of ADJUSTABLE) {
    const value = settings[name];
    if (value !== undefined && Number.isFinite(value) && value > 0) GlobalCurveSettings[name] = value;
  }
}

/** Runs the work with other settings. If it fails, the error is logged and the result is undefined. */
export function withGlobalCurveSettings<T>(work: () => T, settings?: AdjustableCurveSettings): T | undefined {
  if (!settings) return undefined;
  const before = getGlobalCurveSettings();
  setGlobalCurveSettings(settings);
  try {
    return work();
  } catch (error) {
    log.error('Work under other curve settings failed:', error);
    return undefined;
  } finally {
    setGlobalCurveSettings(before);
  }
}

export interface CurveOptions {
  adaptive?: boolean | null;
  maxLength?: number | null;
  minSegments?: number | null;
  maxSegments?: number | null;
  epsilon?: number | null;
  /** The zoom. Larger values give more segments. */
  scale?: number | null;
  /** For curves without length, and for all curves if `adaptive` is off. */
  defaultSegments?: number | null;
}

/** The settings for one curve. Those that aren't given are taken from the present global settings. */
export class CurveSettings {
  readonly adaptive: boolean;
  readonly minSegments: number;
  readonly maxSegments: number;
  readonly epsilon: number;
  readonly scale: number;
  readonly defaultSegments: number;
  private readonly unscaledMaxLength: number;

  constructor(options: CurveOptions = {}) {
    this.adaptive = options.adaptive ?? true;
    this.unscaledMaxLength = options.maxLength ?? GlobalCurveSettings.maxLength;
    this.minSegments = options.minSegments ?? GlobalCurveSettings.minSegments;
    this.maxSegments = options.maxSegments ?? GlobalCurveSettings.maxSegments;
    this.epsilon = options.epsilon ?? GlobalCurveSettings.epsilon;
    this.scale = options.scale ?? 1;
    this.defaultSegments = options.defaultSegments ?? 20;
  }

  get maxLength(): number {
    return this.unscaledMaxLength / this.scale;
  }

  _segmentsCount(length?: number, defaultSegments = this.defaultSegments): number {
    if (!this.adaptive || !length) return defaultSegments;
    // The minimum wins if it is above the maximum.
    return Math.max(this.minSegments, Math.min(this.maxSegments, Math.ceil(length / this.maxLength)));
  }
}

/** Length of an arc of an axis-aligned ellipse; angles in radians. */
export function ellipseArcLength(
  rx: number,
  ry: number,
  startAngle: number,
  sweepAngle: number,
  step = 0.05,
): number {
  const steps = Math.ceil(Math.abs(sweepAngle) / step);
  const direction = Math.sign(sweepAngle);
  let length = 0;
  for (let index = 0; index < steps; index++) {
    const cosine = Math.cos(startAngle + step / 2 + direction * step * index);
    length += step * Math.sqrt(rx * rx + (ry * ry - rx * rx) * cosine * cosine);
  }
  return length;
}
