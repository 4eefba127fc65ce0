/** What a picture of the machine points at; drawn on a field of 240 x 160. */
const marks = {
  none: '',
  zAxis: '<path d="M152 56v38m-9-29 9-9 9 9m-18 20 9 9 9-9" stroke="#ff7c23"/>',
  uAxis: `<rect x="92" y="92" width="56" height="18" rx="9" fill="#ffd9c0" stroke="#ff7c23"/>
    <path d="M160 94a13 13 0 0 1 0 15m5-2-6 3-2-6" stroke="#ff7c23"/>`,
  redLaser:
    '<path d="M120 84v24" stroke="#e5484d" stroke-width="6"/><circle cx="120" cy="110" r="6" fill="#e5484d"/>',
  blueLaser:
    '<path d="M120 84v24" stroke="#01b9f1" stroke-width="6"/><circle cx="120" cy="110" r="6" fill="#01b9f1"/>',
  uvLaser:
    '<path d="M120 84v24" stroke="#8e4ec6" stroke-width="6"/><circle cx="120" cy="110" r="6" fill="#8e4ec6"/>',
  fan: `<circle cx="164" cy="80" r="15" fill="#ffd9c0" stroke="#ff7c23"/>
    <path d="M164 69v22m-11-11h22" stroke="#ff7c23"/>`,
  camera: `<rect x="60" y="50" width="36" height="24" rx="6" fill="#ffd9c0" stroke="#ff7c23"/>
    <circle cx="78" cy="62" r="7" stroke="#ff7c23"/>`,
  lid: '<path d="M52 40 188 12" stroke="#ff7c23" stroke-width="8"/><path d="M198 22v20m-8-8 8 8 8-8" stroke="#ff7c23"/>',
};

export type MachineMark = keyof typeof marks;

interface MachineLook {
  /** The colour of the hood. */
  tint: string;
  mark?: MachineMark;
}

/** The address of a picture of a machine. */
export function drawMachine({ tint, mark = 'none' }: MachineLook): string {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 240 160" fill="none" stroke-width="4" stroke-linecap="round" stroke-linejoin="round">
    <path d="M58 138v8m124-8v8" stroke="#a3abb9" stroke-width="10"/>
    <rect x="40" y="36" width="160" height="102" rx="14" fill="#dfe3ea"/>
    <path d="M40 54a18 18 0 0 1 18-18h124a18 18 0 0 1 18 18z" fill="${tint}"/>
    <rect x="54" y="46" width="132" height="70" rx="6" fill="#fff" stroke="#c9ced6"/>
    <path d="M60 64h120M60 112h120" stroke="#a3abb9"/>
    <rect x="108" y="56" width="24" height="28" rx="5" fill="#5b6472"/>
    <circle cx="180" cy="127" r="5" fill="${tint}"/>
    ${marks[mark]}
  </svg>`;
  return `data:image/svg+xml,${encodeURIComponent(svg)}`;
}
