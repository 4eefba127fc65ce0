/*
 * Turns one colour into ten shades, separately for the light and the dark appearance. Both
 * generators work in HSV, calculate four or five shades on each side of the given colour, and let
 * `assemble` put them in order. The light one blends a plain formula with the curves of the two
 * designed palettes, weighted by how close the hue is to orange or blue. The dark one uses fixed
 * tables with corrections for the same hues. The decimal constants are tuned, so changing one
 * alters the look of every generated theme.
 */
import { type Hsv, hexToHsv, hsvToHex, hueDifference, hueDistance, mixHue } from './color';

/** Two palettes made by designers, with the shades 100 to 1000. All generated palettes follow their curves. */
const BLUE = '#E6ECFA #C1D2F4 #9FBBF4 #759FF4 #3B77F4 #0050F4 #0048DB #003BB5 #002E8C #002166'.split(' ');
const ORANGE = '#FFF4EB #FFE3CC #FFC399 #FFA065 #FF7933 #FF4F00 #DB3D00 #B82D01 #941F00 #701401'.split(' ');
/**
 * The position of shade 600, where the given colour itself is placed.
 */
const BASE_INDEX = 5;

const WARM_HUE = 30;
const BLUE_HUE = 220;
const HUE_WIDTH = 60;
const ORANGE_WIDTH = 22;

const DARK_TUNING = {
  darkBellMu: 1.2,
  darkBellSigma: 0.6,
  darkWarmSBoost: 0.12,
  darkWarmVDrop: 0.12,
  lightBellMu: 1,
  lightBellSigma: 0.6,
  lightHueAssist: 0.12,
  lightVWarmDrop: 0.04,
};

const clamp = (value: number, low: number, high: number) => Math.min(Math.max(value, low), high);
const unit = (value: number) => clamp(value, 0, 1);
/**
 * 1 at the center and about 0.37 at a distance of one width. It limits a correction to the steps
 * around one shade.
 */
const bell = (x: number, center: number, width: number) => Math.exp(-(((x - center) / width) ** 2));
/**
 * The same curve on the colour circle. Hue 90 is 60 degrees from the warm hue 30, so its warm
 * weight is about 0.37. Distances go the short way round, so 350 and 10 are only 20 apart.
 */
const hueWeight = (hue: number, anchor: number, width = HUE_WIDTH) =>
  Math.exp(-((hueDistance(hue, anchor) / width) ** 2));

/**
 * Expresses each shade as a multiple of shade 600, whose own entry is therefore 1. That makes the
 * curve usable for any other base colour. The lower limits prevent a division by zero and a factor
 * of zero.
 */
function relativeCurves(palette: string[]): { s: number[]; v: number[] } {
  const shades = palette.map(hexToHsv);
  const base = shades[BASE_INDEX]!;
  return {
    s: shades.map((shade) => Math.max(0.02, shade.s / Math.max(0.0001, base.s))),
    v: shades.map((shade) => Math.max(0.02, shade.v / Math.max(0.0001, base.v))),
  };
}

const blueCurves = relativeCurves(BLUE);
const orangeCurves = relativeCurves(ORANGE);

interface Weights {
  warm: number;
  blue: number;
}

/**
 * A step is the distance from shade 600. The lighter steps run from 5 down to 1, so shade 100
 * comes first. The given colour is kept exactly and isn't converted to HSV and back.
 */
function assemble(color: string, lighter: (step: number) => Hsv, darker: (step: number) => Hsv): string[] {
  const light = [5, 4, 3, 2, 1].map((step) => hsvToHex(lighter(step)));
  const dark = [1, 2, 3, 4].map((step) => hsvToHex(darker(step)));
  return [...light, color.toUpperCase(), ...dark];
}

const LIGHTER_BLEND = [
  0.6375659802683944, 0.6430662223202154, 0.7568545296600777, 0.5024270650707712, 0.5805470871287094,
];
const DARKER_BLEND = [0.6885276286762289, 0.4510306742676467, 0.7539695789182941, 0.7098577090406557];

/** Ten shades for the light appearance, from 100 to 1000. */
export function generateLightPalette(color: string): string[] {
  const { h, s, v } = hexToHsv(color);
  const weights: Weights = { warm: hueWeight(h, WARM_HUE), blue: hueWeight(h, BLUE_HUE) };
  const { warm, blue } = weights;
  const sum = warm + blue + 0.000001;
  const warmShare = warm / sum;
  const blueShare = 1 - warmShare;
  // Runs from nearly -1 for blue to nearly 1 for orange, and sets the direction in which the hue
  // shifts. At hue 30, warm is 1 and blue about 0.0003, so the result is close to 1.
  const tint = (warm - blue) / sum;
  const reference = (index: number) => ({
    s: blueCurves.s[index]! * blueShare + orangeCurves.s[index]! * warmShare,
    v: blueCurves.v[index]! * blueShare + orangeCurves.v[index]! * warmShare,
  });

  const lighter = (y: number): Hsv => {
    // The progress towards the lightest shade: about 0.16 at step 1 and exactly 1 at step 5.
    const m = (y / 5) ** 1.138137624763612;
    const plainS = Math.max(0.02, s * (1 - m * (0.92 + 0.1 * warm - 0.05 * blue)));
    const plainV = Math.min(0.995, v + (1 - v) * m * (0.98 + 0.02 * blue - 0.02 * warm));
    // The share of the designed curve in the result; the rest comes from the plain formula. Step 2
    // starts at 0.643 and is raised to 0.743.
    let blend = clamp(LIGHTER_BLEND[y - 1]!, 0.12, 0.88);
    if (y === 2) blend = Math.min(0.96, blend + 0.1);
    if (y === 3) blend = Math.min(0.92, blend + 0.04 + 0.06 * warmShare);
    if (y === 4) blend = Math.min(0.94, blend + 0.05 + 0.07 * warmShare);
    if (y === 5) blend = Math.min(0.95, blend + 0.06);
    // Step 5 reads index 0, which is shade 100 of the designed palettes.
    const mix = reference(BASE_INDEX - y);
    let shadeS = plainS * (1 - blend) + s * mix.s * blend;
    let shadeV = plainV * (1 - blend) + v * mix.v * blend;
    if (y === 4) {
      shadeV *= 1 + 0.012 * warmShare;
      shadeS *= 1 - 0.02 * warmShare;
    }
    if (y === 3) {
      shadeV *= 1 + 0.008 * warmShare;
      shadeS *= 1 - 0.014 * warmShare;
    }
    // The lower limit keeps some tint in pale shades. The upper limit on the next line is 0.982 at
    // step 5, so even shade 100 stays just below full brightness.
    shadeS = Math.max(shadeS, s * Math.max(0, 0.035 + 0.022 * blueShare - 0.01 * warmShare) * m ** 1.2);
    shadeV = Math.min(shadeV, 1 - 0.018 * m ** 1.2);
    if (y === 1) {
      const drop = 1 - 0.04 * 0.05 * warm;
      shadeS *= drop;
      shadeV *= drop;
    }
    // The shift is at most about 1.7 degrees: upwards for warm hues and downwards for blue ones.
    // The result may leave the range 0 to 360, which `hsvToHex` corrects.
    return { h: h + 1.660426225925482 * tint * m, s: unit(shadeS), v: unit(shadeV) };
  };

  const darker = (y: number): Hsv => {
    // Each bell peaks at one step, so the corrections for step 1 hardly touch step 3.
    const e1 = bell(y, 1, 0.55);
    const e2 = bell(y, 2, 0.6);
    const e3 = bell(y, 3, 0.7);
    const plainS =
      Math.min(1, s * (1 + 0.18 * (1 + 0.1 * y))) *
      (1 - 0.06 * warm * e1 + 0.03 * blue * e1) *
      (1 - 0.02 * warm * e2);
    // The plain value falls by a tenth of the base per step, so step 4 has 60 percent of it before
    // the corrections.
    const plainV =
      Math.max(0.02, v * (1 - 0.1 * y)) *
      (1 + 0.02 * blue * e1 - 0.03 * warm * e1) *
      (1 - 0.02 * warm * e2 - 0.01 * warm * e3);
    let blend = clamp(DARKER_BLEND[y - 1]!, 0.12, 0.88);
    if (y === 2) blend = Math.min(0.96, blend + 0.08 + 0.06 * warmShare);
    const near = 0.8 * e1 + 0.6 * e2;
    const mix = reference(BASE_INDEX + y);
    // The hue moves the opposite way to the lighter shades, from 70 percent of the shift at step 1
    // to all of it at step 4.
    return {
      h: h - 1.1084065246152432 * tint * (0.6 + (0.4 * y) / 4),
      s: unit(
        Math.max(plainS * (1 - blend) + s * mix.s * blend, Math.min(0.98, s * (0.12 + 0.3 * blue * near))),
      ),
      v: unit((plainV * (1 - blend) + v * mix.v * blend) * (1 + 0.012 * blue * near)),
    };
  };

  return assemble(color, lighter, darker);
}

/** By the distance from shade 600. */
const DIMMED = {
  value: [0.924, 0.777, 0.584, 0.454, 0.332],
  saturation: [1, 1, 0.993, 0.963, 0.949],
  snap: [0.62, 0.74, 0.86, 0.93, 1],
};
/**
 * For the shades 700 to 1000, also by distance. They get brighter and paler, and `hue` is a shift
 * in degrees.
 */
const BRIGHTENED = {
  value: [1.026, 1.06, 1.068, 1.068],
  saturation: [0.78, 0.64, 0.41, 0.27],
  hue: [9.8, 10.5, 12.25, 14],
};
const PURE_HUES = [0, 60, 120, 180, 240, 300];

/** Ten shades for the dark appearance. Here the low shades are the dark ones. */
export function generateDarkPalette(color: string): string[] {
  const { h, s, v } = hexToHsv(color);
  const warm = hueWeight(h, WARM_HUE);
  const blue = hueWeight(h, BLUE_HUE);
  const orange = hueWeight(h, WARM_HUE, ORANGE_WIDTH);
  const tuning = DARK_TUNING;

  const dimmed = (step: number): Hsv => {
    const share = 0.2 + (0.8 * step) / 5;
    // Only a strictly smaller distance replaces the best hue, so on a tie the earlier one stays:
    // hue 30 chooses 0, not 60.
    const nearest = PURE_HUES.reduce((best, hue) =>
      hueDistance(h, hue) < hueDistance(h, best) ? hue : best,
    );
    const away = hueDifference(h, nearest);
    // Moves dark shades towards the nearest pure hue, more strongly with each step. For hue 20,
    // `away` is -20, which gives 12 degrees, and at step 5 a shift of about -11.2.
    const snap = Math.sign(away) * Math.min(16, Math.abs(away) * 0.6) * DIMMED.snap[step - 1]! * 0.93;
    const drift = (h + WARM_HUE * 0.45 * warm + BLUE_HUE * 0.5 * blue) / (1 + 0.45 * warm + 0.5 * blue);
    const hue = h + snap + hueDifference(h, drift) * 0.045 * share;
    const near = bell(step, tuning.darkBellMu, tuning.darkBellSigma);
    const p1 = bell(step, 1.15, 0.38);
    const p2 = bell(step, 1.8, 0.46);
    const shadeS = Math.min(
      1,
      s *
        DIMMED.saturation[step - 1]! *
        1.015 *
        (1 +
          0.006 * blue * share +
          0.016 * warm * share +
          tuning.darkWarmSBoost * warm * near +
          0.055 * orange * p1 +
          0.04 * orange * p2),
    );
    const shadeV = Math.min(
      1,
      v *
        DIMMED.value[step - 1]! *
        0.994 *
        (1 -
          0.01 * warm * share -
          tuning.darkWarmVDrop * warm * near +
          0.053 * orange * p1 -
          0.02 * orange * p2),
    );
    // Only the shade next to the base is mixed back towards the given colour, by about 5 percent
    // at hue 30 and less for other hues.
    const t = step === 1 ? Math.min(0.12, 0.06 * orange * p1) : 0;
    if (t <= 0) return { h: hue, s: shadeS, v: shadeV };
    return {
      h: mixHue(hue, h, t),
      s: shadeS * (1 - t) + Math.min(1, 0.99 * s) * t,
      v: shadeV * (1 - t) + Math.min(1, v) * t,
    };
  };

  const brightened = (step: number): Hsv => {
    const near = bell(step, tuning.lightBellMu, tuning.lightBellSigma);
    const b1 = bell(step, 1, 0.33);
    const b2 = bell(step, 2, 0.6);
    const b3 = bell(step, 3, 0.7);
    const b4 = bell(step, 4, 0.6);
    const hue =
      h +
      BRIGHTENED.hue[step - 1]! * (1 + 0.05 * orange * b1) +
      hueDifference(h, WARM_HUE) * (tuning.lightHueAssist * warm * near + 0.06 * orange * b1);
    const shadeS = unit(
      s *
        BRIGHTENED.saturation[step - 1]! *
        (1 + 0.06 * blue * near - 0.18 * orange * b1 - 0.005 * orange * b2 - 0.02 * orange * b4),
    );
    const shadeV = Math.min(
      1,
      v *
        BRIGHTENED.value[step - 1]! *
        (1 -
          tuning.lightVWarmDrop * warm * near +
          0.08 * orange * b1 -
          0.035 * orange * b2 -
          0.04 * orange * b3 -
          0.04 * orange * b4),
    );
    // The rest applies to shade 700 alone. Near orange, up to 65 percent comes from a second
    // target, which is slightly darker than the base and 4 to 8 degrees lower in hue.
    if (step !== 1) return { h: hue, s: shadeS, v: shadeV };
    const t = Math.min(0.65, 0.65 * orange * b1);
    return {
      h: mixHue(hue, h - 8 * Math.max(0.5, warm), t),
      s: shadeS * (1 - t) + Math.min(1, s * (0.88 + 0.04 * blue)) * t,
      v: shadeV * (1 - t) + Math.min(1, 0.92 * v) * t,
    };
  };

  // The dimmed shades take the places of the lighter ones, so shade 100 is the darkest here.
  return assemble(color, dimmed, brightened);
}
