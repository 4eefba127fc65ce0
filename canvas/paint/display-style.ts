import { copyData, isSameData } from '@/common/plain-data';
import { isRecord, mergeRecords } from '@/common/records';
import type {
  DisplayStyle,
  DisplayStylePatch,
  GradientStop,
  Paint,
  StrokePaint,
} from '../vocab/display-style';
import { PaintType } from '../vocab/display-types';

const STYLE_KEYS = ['fill', 'stroke', 'refId', '_setStyleMode'] as const;

/** A deep copy of the listed parts of a style, as far as it has them. */
export function clonePickDisplayStyle(
  style: DisplayStylePatch,
  keys: readonly (keyof DisplayStylePatch)[] = STYLE_KEYS,
): DisplayStylePatch {
  return Object.fromEntries(
    keys.filter((key) => style[key] !== undefined).map((key) => [key, copyData(style[key])]),
  );
}

/** Corrects an unusable paint in place: without stops, a gradient becomes a plain colour. */
export function normalizeFillStyle<P extends Partial<Paint>>(paint: P): P {
  if (paint.paintType === PaintType.GRADIENT && !paint.gradient?.stops?.length) {
    paint.paintType = PaintType.COLOR;
  }
  paint.color ??= 0;
  paint.alpha ??= 1;
  return paint;
}

/** The style with the patch applied. If the patch doesn't concern the style, the same object is returned. */
export function mergeDisplayStyle(
  current: DisplayStyle | undefined,
  patch: DisplayStylePatch,
): DisplayStyle | undefined {
  if (!patch.fill && !patch.stroke && !patch.refId) return current;
  const { refId, _setStyleMode } = patch;
  const change = { fill: usablePaint(patch.fill), stroke: usablePaint(patch.stroke), refId, _setStyleMode };
  const merged = mergeRecords(_setStyleMode === 'replace' ? {} : current, change) as DisplayStyle;
  // Removed, as the host's reference stands for the style before the change.
  if (current?.refId && !refId && !isSameData(merged, current)) delete merged.refId;
  if (merged.fill) normalizeFillStyle(merged.fill);
  if (merged.stroke) normalizeFillStyle(merged.stroke);
  return merged;
}

/** A copy of the paint without invalid gradient stops. */
function usablePaint<P extends Partial<Paint>>(paint: P | undefined): P | undefined {
  const stops = paint?.gradient?.stops;
  if (!Array.isArray(stops)) return paint;
  return { ...paint!, gradient: { ...paint!.gradient, stops: copyData(stops.filter(isUsableStop)) } };
}

function isUsableStop(stop: unknown): stop is GradientStop {
  return isRecord(stop) && [stop.color, stop.alpha, stop.offset].every(Number.isFinite);
}

export function isGradientPaint(paint: Paint | undefined): boolean {
  return paint?.paintType === PaintType.GRADIENT && !!paint.gradient?.stops?.length;
}

export function isPaintVisible(paint: Paint | undefined): paint is Paint {
  if (!paint?.visible) return false;
  return isGradientPaint(paint) ? paint.gradient!.stops.some(({ alpha }) => alpha > 0) : paint.alpha > 0;
}

/** Whether the paint is fully opaque. */
export function isPaintOpaque(paint: Paint): boolean {
  return isGradientPaint(paint) ? paint.gradient!.stops.every(({ alpha }) => alpha === 1) : paint.alpha === 1;
}

export function isStrokePaintVisible(paint: StrokePaint | undefined): paint is StrokePaint {
  return isPaintVisible(paint) && (paint as StrokePaint).width > 0;
}
