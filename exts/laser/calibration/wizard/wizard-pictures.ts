// Drawn on a field of 240 x 160, in tones that stand out on light and on dark pages.

const INK = '#5b6472';
const GREY = '#7d8797';
const ACCENT = '#ff7c23';
const RED = '#fe0002';
const BLUE = '#00befe';

/**
 * A trapezoid, 160 wide at the back and 208 in front, so the bed looks as if seen from above at a
 * slant.
 */
const bed = '<path d="M40 52h160l24 78H16z" fill="#dfe3ea" stroke="#a3abb9"/>';
const paper = '<path d="M84 66h72l12 46H72z" fill="#fff" stroke="#c9ced6"/>';
/**
 * Four short strips across the corners of the paper, which lie at x 84 and 156 above and at 72 and
 * 168 below. Whoever moves the sheet has to move them too.
 */
const tape = '<path d="M78 64h18m48 0h18M66 114h18m72 0h18" stroke="#f0b35a" stroke-width="6"/>';
const head = '<rect x="104" y="14" width="32" height="36" rx="6" fill="#5b6472" stroke="none"/>';
/**
 * Begins at y 50, the lower edge of the head (14 + 36), on its middle line (104 + 16).
 */
const beam = (colour: string) => `<path d="M120 50v38" stroke="${colour}" stroke-width="5"/>`;

/**
 * Each stroke starts at one end and runs twice the half over the middle: with 9 around x 120 it
 * reaches from 111 to 129.
 */
const plus = (x: number, y: number, colour: string, half = 12) =>
  `<path d="M${x - half} ${y}h${2 * half}M${x} ${y - half}v${2 * half}" stroke="${colour}"/>`;
const ringMark = (x: number, y: number, colour: string) =>
  `${plus(x, y, colour)}<circle cx="${x}" cy="${y}" r="7" stroke="${colour}"/>`;
const squareMark = (x: number, y: number, colour: string) =>
  `${plus(x, y, colour)}<rect x="${x - 7}" y="${y - 7}" width="14" height="14" stroke="${colour}"/>`;
const spot = (x: number, y: number, colour: string) =>
  `<circle cx="${x}" cy="${y}" r="6" fill="${colour}" stroke="none"/>`;

const screw = (x: number, y: number) =>
  `<circle cx="${x}" cy="${y}" r="9" fill="#c9ced6" stroke="${INK}"/><path d="M${x - 4} ${y}h8" stroke="${INK}"/>`;
const driver = `<path d="M176 96l34-34" stroke="${ACCENT}" stroke-width="9"/><path d="M166 106l12-12" stroke="${INK}"/>`;
const emitter = `<rect x="58" y="24" width="124" height="86" rx="12" fill="#dfe3ea" stroke="#a3abb9"/>
  <circle cx="98" cy="76" r="14" fill="${RED}" fill-opacity=".25" stroke="${RED}"/>`;

/** Engraved at several heights: the nearer to the focus, the darker and thinner. */
const focusLines = [1.5, 1, 0.5, 0, -0.5]
  .map((number, at) => {
    const y = 40 + at * 20;
    // The blur is 0 at the line numbered 1, which gets width 3 and full opacity. At -0.5 it is 3,
    // hence width 12 and a quarter of the opacity.
    const blur = Math.abs(number - 1) * 2;
    // Butt ends override the round ones of the root element, which would make the thick lines
    // longer than the thin ones.
    return `<path d="M56 ${y}h96" stroke="${GREY}" stroke-width="${3 + 3 * blur}" stroke-opacity="${1 / (1 + blur)}" stroke-linecap="butt"/>
      <text x="164" y="${y + 5}" fill="${GREY}" stroke="none" font-family="sans-serif" font-size="15">${number}</text>`;
  })
  .join('');

const holes = Array.from({ length: 15 }, (_, at) => {
  // Five columns by three rows. For at = 7 the column is 2 and the row 1, hence x 120 and y 90.
  const [x, y] = [64 + (at % 5) * 28, 68 + Math.floor(at / 5) * 22];
  return `<circle cx="${x}" cy="${y}" r="6" fill="${INK}" stroke="none"/><circle cx="${x}" cy="${y}" r="2.5" fill="#00c767" stroke="none"/>`;
}).join('');

/**
 * Parts are painted in the order in which they are joined, so the bed has to come first. What sets
 * no fill, stroke width or cap of its own takes that of the root element. Its round caps also make
 * a dot of the path without length in calibrationShow.
 */
const scenes = {
  calibrationFirst: `${bed}${paper}${ringMark(100, 90, RED)}${squareMark(140, 90, BLUE)}`,
  calibrationStep1Img: `${bed}${paper}${tape}`,
  calibrationStep2Img: `${bed}${paper}${head}${beam(BLUE)}${plus(120, 92, INK, 9)}`,
  calibrationShow: `<rect x="20" y="24" width="92" height="112" rx="12" fill="#fff" stroke="#c9ced6"/>
    <rect x="128" y="24" width="92" height="112" rx="12" fill="#fff" stroke="#c9ced6"/>
    ${squareMark(66, 80, INK)}${squareMark(78, 68, BLUE)}${ringMark(174, 80, RED)}
    <path d="M120 80h0" stroke="${ACCENT}" stroke-width="8"/>`,
  calibrationStepFocus: `${bed}${head}<path d="M120 50v46m-7-8 7 8 7-8m-14-30 7-8 7 8" stroke="${ACCENT}"/>`,
  calibrationStepResult: `${bed}${head}${spot(106, 96, RED)}${spot(132, 96, BLUE)}`,
  calibrationStepFinish: `<circle cx="120" cy="80" r="46" fill="#00c767" stroke="none"/><path d="m98 82 16 16 30-34" stroke="#fff" stroke-width="9"/>`,
  calibrationStep5Img: `<rect x="20" y="28" width="104" height="104" rx="12" fill="#dfe3ea" stroke="#a3abb9"/>
    <circle cx="86" cy="80" r="12" fill="#fff" stroke="${INK}"/><path d="M86 74v12" stroke="${INK}"/>
    <path d="M134 80h44m-36 0v10m12-10v10" stroke="${ACCENT}" stroke-width="6"/><circle cx="192" cy="80" r="14" stroke="${ACCENT}" stroke-width="6"/>
    <path d="M144 52h36m-8-8 8 8-8 8" stroke="${ACCENT}"/>`,
  calibrationStep6Img: `${emitter}${screw(150, 82)}${driver}`,
  calibrationStep7Img: `${bed}${spot(98, 92, RED)}${spot(140, 92, BLUE)}<path d="M108 92h18m-6-6 6 6-6 6" stroke="${ACCENT}"/>`,
  focusPrepare: `${bed}${paper}<path d="M186 66v46m-7-38 7-8 7 8m-14 30 7 8 7-8" stroke="${ACCENT}"/>`,
  focusFraming: `${bed}${paper}<path d="M96 76h48l6 26H90z" stroke="${BLUE}" stroke-dasharray="7 7"/>`,
  calibrationFocusNum: focusLines,
  consistencyPreviewImg: `${bed}${holes}`,
};

export type WizardPicture = keyof typeof scenes;

/** The address of the picture. */
export function wizardPicture(name: WizardPicture): string {
  // Without the namespace a browser would not draw the address as an image.
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 240 160" fill="none" stroke-width="4" stroke-linecap="round" stroke-linejoin="round">${scenes[name]}</svg>`;
  // The # of the colours has to be escaped, as it would otherwise start the fragment and cut the
  // picture off.
  return `data:image/svg+xml,${encodeURIComponent(svg)}`;
}
