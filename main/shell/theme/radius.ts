/**
 * Scales one corner radius to the heights of the components, so that small and large ones look
 * equally round. The given radius applies to a height of 40 pixels, and all results are in rem.
 */
const BASE_HEIGHT = 40;
const REM = 16;
const MAX_RADIUS = 24;

/**
 * `Number` drops the trailing zeros that `toFixed` adds: 5.6 pixels become "0.35rem".
 */
const rem = (px: number) => `${Number((px / REM).toFixed(4))}rem`;

/** The corner radii of the component kit. Each is calculated from one radius and the component's height. */
export function buildRadiusVars(radius: number): Record<string, string> {
  // A value that isn't a number counts as 0, and others are limited to 0 to 24.
  const full = Number.isNaN(Number(radius)) ? 0 : Math.min(Math.max(Number(radius), 0), MAX_RADIUS);
  const half = full / 2;
  // A radius of 8 gives 5.6 pixels at height 28 and 8.8 at height 44.
  const scaled = (height: number, base: number) => (height / BASE_HEIGHT) * base;
  // Two pixels less than the surrounding radius, but not below 0.
  const inset = (height: number) => Math.max(scaled(height, full) - 2, 0);
  const sizes = {
    buttonBorderRadiusTiny: scaled(28, full),
    buttonBorderRadiusSmall: scaled(32, full),
    buttonBorderRadiusMedium: scaled(36, full),
    buttonBorderRadiusLarge: scaled(44, full),
    radioButtonTinyBorderRadius: scaled(28, full),
    radioButtonSmallBorderRadius: scaled(32, full),
    radioButtonMediumBorderRadius: scaled(36, full),
    radioButtonLargeBorderRadius: scaled(44, full),
    selectRadius: scaled(44, half),
    inputBorderRadiusSmall: scaled(36, half),
    inputBorderRadiusNormal: scaled(44, half),
    inputBorderRadiusLarge: scaled(52, half),
    tooltipRadius: scaled(32, full),
    tabsNavSegmentBorderRadiusSmall: scaled(32, full),
    tabsNavSegmentBorderRadiusMedium: scaled(40, full),
    tabSegmentActiveBorderRadiusSmall: inset(32),
    tabSegmentActiveBorderRadiusMedium: inset(40),
    tagRadiusSmall: scaled(16, full),
    tagRadiusMedium: scaled(18, full),
    tagRadiusLarge: scaled(20, full),
    dropdownItemBorderRadius: full,
    dialogRadius: full,
  };
  return Object.fromEntries(Object.entries(sizes).map(([key, px]) => [key, rem(px)]));
}
