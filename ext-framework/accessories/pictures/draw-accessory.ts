/**
 * Draws accessories as SVG text and returns them as data addresses, so a picture needs no request.
 * Each look is a base drawing, purifier or dongle, with marks laid over it; later parts cover
 * earlier ones.
 */
const BODY = `<rect x="78" y="20" width="84" height="112" rx="14" fill="#dfe3ea"/>
  <path d="M78 46V34a14 14 0 0 1 14-14h56a14 14 0 0 1 14 14v12z" fill="#3394ff"/>
  <path d="M94 62h52M94 74h52M94 86h52M94 98h52" stroke="#a3abb9"/>
  <circle cx="120" cy="33" r="6" fill="#fff"/>
  <path d="M92 132v8m56-8v8" stroke="#a3abb9" stroke-width="10"/>`;

const DONGLE = `<rect x="84" y="56" width="72" height="44" rx="10" fill="#dfe3ea"/>
  <path d="M156 66h26v24h-26z" fill="#a3abb9"/><path d="M166 73v10" stroke="#fff"/>
  <path d="m110 68 18 18-9 8V60l9 8-18 18" stroke="#3394ff"/>`;

const WARNING = `<path d="m186 26 22 38h-44z" fill="#ff7c23" stroke="#ff7c23"/>
  <path d="M186 40v11m0 7v1" stroke="#fff"/>`;

/** Drawn on a field of 240 x 160. */
const looks = {
  purifier: BODY,
  purifierFault: BODY + WARNING,
  purifierDoor: `${BODY}<path d="M162 50 196 62v62l-34-8z" fill="#ffd9c0" stroke="#ff7c23"/>`,
  purifierLost: `${BODY}<path d="m184 58 24 24m0-24-24 24" stroke="#ff7c23" stroke-width="6"/>`,
  dongleLost: `${DONGLE}<path d="m192 28 20 20m0-20-20 20" stroke="#ff7c23" stroke-width="6"/>`,
};

/** The address of a picture of an accessory; `isWide` leaves room beside it, as dialogs on large screens do. */
export function drawAccessory(look: keyof typeof looks, isWide = false): string {
  // The wide field adds 40 units on each side, so x = 120 stays in the middle: -40 + 320 / 2 =
  // 120.
  const field = isWide ? '-40 0 320 160' : '0 0 240 160';
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${field}" fill="none" stroke-width="4" stroke-linecap="round" stroke-linejoin="round">${looks[look]}</svg>`;
  // The encoding is needed because a bare # from a colour would start a fragment and cut the
  // picture off.
  return `data:image/svg+xml,${encodeURIComponent(svg)}`;
}
