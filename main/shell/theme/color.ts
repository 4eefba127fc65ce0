export interface Rgb {
  r: number;
  g: number;
  b: number;
}

/** Hue in degrees, saturation and value from 0 to 1. */
export interface Hsv {
  h: number;
  s: number;
  v: number;
}

export function hexToRgb(text: string): Rgb | null {
  const match = /^#?([\da-f]{2})([\da-f]{2})([\da-f]{2})$/i.exec(text);
  if (!match) return null;
  const [r, g, b] = match.slice(1).map((part) => Number.parseInt(part, 16)) as [number, number, number];
  return { r, g, b };
}

export function hexToHsv(text: string): Hsv {
  const { r, g, b } = hexToRgb(text) ?? { r: 0, g: 0, b: 0 };
  const max = Math.max(r, g, b);
  const range = max - Math.min(r, g, b);
  // `|| 1` avoids a division by zero. A grey gets the hue of red.
  const share = (difference: number) => difference / (range || 1);
  const sectors = [(share(g - b) + 6) % 6, share(b - r) + 2, share(r - g) + 4];
  return { h: sectors[[r, g, b].indexOf(max)]! * 60, s: max === 0 ? 0 : range / max, v: max / 255 };
}

export function hsvToHex({ h, s, v }: Hsv): string {
  const hue = wrapHue(h);
  const channel = (n: number) => {
    const k = (n + hue / 60) % 6;
    const value = v - v * s * Math.max(0, Math.min(k, 4 - k, 1));
    return Math.round(value * 255)
      .toString(16)
      .padStart(2, '0');
  };
  return `#${channel(5)}${channel(3)}${channel(1)}`.toUpperCase();
}

function wrapHue(hue: number): number {
  return ((hue % 360) + 360) % 360;
}

/** The shortest way from hue `a` to hue `b`, with its sign. */
export function hueDifference(a: number, b: number): number {
  return wrapHue(b - a + 180) - 180;
}

export function hueDistance(a: number, b: number): number {
  return Math.abs(hueDifference(a, b));
}

/** The hue `t` of the way from `a` to `b`, along the shorter arc. */
export function mixHue(a: number, b: number, t: number): number {
  return wrapHue(a + hueDifference(a, b) * t);
}

export function addAlpha(color: string, alpha: number): string {
  const { r, g, b } = hexToRgb(color) ?? { r: 0, g: 0, b: 0 };
  return `rgba(${r}, ${g}, ${b}, ${alpha})`;
}
