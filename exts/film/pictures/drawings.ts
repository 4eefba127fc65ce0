// The colours "tint", "body", "edge", "paper" and "alert" are filled in by model and theme.

/** On a field of 240 x 160. */
export const machines = {
  printer: `<path d="M48 134v10m144-10v10" stroke="edge" stroke-width="10"/>
    <rect x="24" y="44" width="192" height="90" rx="14" fill="body"/>
    <path d="M24 72V58a14 14 0 0 1 14-14h164a14 14 0 0 1 14 14v14z" fill="tint"/>
    <rect x="44" y="78" width="152" height="30" rx="5" fill="paper" stroke="edge"/><path d="M50 88h140" stroke="edge"/>
    <path d="M64 116h112v30H64z" fill="paper" stroke="edge"/>
    <path d="M80 128h30m12 0h14m-56 9h18" stroke="tint"/>`,
  roaster: `<path d="M44 130v14m152-14v14" stroke="edge" stroke-width="10"/>
    <rect x="30" y="30" width="180" height="72" rx="14" fill="body"/>
    <path d="M30 56V44a14 14 0 0 1 14-14h152a14 14 0 0 1 14 14v12z" fill="tint"/>
    <path d="M84 68c-8 8 8 12 0 20m36-20c-8 8 8 12 0 20m36-20c-8 8 8 12 0 20" stroke="alert"/>
    <rect x="20" y="104" width="200" height="24" rx="12" fill="paper" stroke="edge"/>
    <path d="M44 116h.1m38 0h.1m38 0h.1m38 0h.1m38 0h.1" stroke="edge" stroke-width="10"/>`,
};

/** The part that a picture is about, about 50 wide and high around its centre. */
export const parts = {
  head: `<path d="M-18-20h36v24h-36z" fill="body" stroke="edge"/><path d="M-10 4h20v8h-20z" fill="tint"/>
    <path d="M-8 19v.1m8 3v.1m8-3v.1" stroke="tint" stroke-width="5"/>`,
  heads: `<path d="M-24-18h20V4h-20zM4-18h20V4H4z" fill="body" stroke="edge"/>
    <path d="M-14 12v.1M14 12v.1" stroke="tint" stroke-width="6"/><path d="M-22 21h44" stroke="edge"/>`,
  camera: `<rect x="-23" y="-14" width="46" height="32" rx="6" fill="body" stroke="edge"/>
    <path d="M-9-14l4-7H5l4 7" stroke="edge"/><circle cy="2" r="9" stroke="tint"/>`,
  knife: `<path d="M-20 14 8-14 18-4-6 14z" fill="body" stroke="edge"/><path d="M-24 21h48" stroke="tint" stroke-dasharray="7 8"/>`,
  board: `<rect x="-20" y="-20" width="40" height="40" rx="4" fill="tint" fill-opacity=".25" stroke="tint"/>
    <path d="M-8-8H8V8H-8zM-20-8h-6m6 16h-6m46-16h6m-6 16h6" stroke="edge"/>`,
  power: '<path d="M4-24-14 4H0l-4 20L14-6H1z" fill="tint"/>',
  bottle: `<path d="M-7-24H7v8l7 8v30h-28V-8l7-8z" fill="paper" stroke="edge"/><path d="M-11 12h22v7h-22z" fill="tint"/>`,
  tank: `<path d="M-22-12h44v32h-44z" fill="paper" stroke="edge"/><path d="M-8-12v-8H8v8" stroke="edge"/>
    <path d="M-18 6c6-5 12 5 18 0s12 5 18 0v10h-36z" fill="tint"/>`,
  thermometer: `<path d="M-6-18a6 6 0 0 1 12 0V4a12 12 0 1 1-12 0z" fill="paper" stroke="edge"/>
    <path d="M0-8v20" stroke="alert" stroke-width="6"/>`,
  chip: `<rect x="-14" y="-14" width="28" height="28" rx="4" fill="body" stroke="edge"/>
    <path d="M-7-20v6m7-6v6m7-6v6M-7 14v6m7-6v6m7-6v6" stroke="edge"/><path d="M0-6V6" stroke="alert" stroke-width="6"/>`,
  drop: '<path d="M0-24c10 14 16 20 16 30a16 16 0 0 1-32 0c0-10 6-16 16-30z" fill="tint"/>',
  film: `<circle cx="-6" cy="-2" r="17" fill="paper" stroke="edge"/><circle cx="-6" cy="-2" r="5" stroke="edge"/>
    <path d="M-6 15h30" stroke="tint"/>`,
  crumpled: '<path d="M-24 10-14-10-6 12 2-12l8 24 6-18 10 8" stroke="edge" stroke-width="6"/>',
  stack: `<path d="M-20-20h40v14h-40z" fill="body" stroke="edge"/><path d="M-20 8h40v12h-40z" fill="tint"/><path d="M0-4v9" stroke="alert"/>`,
  lid: '<path d="M-22 18h44" stroke="edge" stroke-width="8"/><path d="M-22 8 18-16" stroke="tint" stroke-width="8"/>',
  powder: `<path d="M-22 18c4-16 12-22 22-22s18 6 22 22z" fill="paper" stroke="edge"/>
    <path d="M-8 8h.1M2 4h.1m8 6h.1M-2 13h.1M-8-14h.1M4-18h.1m6 8h.1" stroke="tint" stroke-width="5"/>`,
  heat: '<path d="M-14-18c-10 12 10 22 0 36M0-18c-10 12 10 22 0 36m14-36c-10 12 10 22 0 36" stroke="alert"/>',
  fan: `<circle r="22" fill="body" stroke="edge"/>
    <path d="M0 0c-4-8-2-14 4-16 5 6 3 12-4 16zm0 0c9 0 14 4 13 10-8 2-13-2-13-10zm0 0c-5 8-11 10-16 6 2-8 8-10 16-6z" fill="tint"/>`,
  lines:
    '<path d="M-20-16v32M-10-16v32M0-16v32m10-32v32m10-32v32" stroke="edge"/><path d="M-24 3h48" stroke="tint"/>',
};

/** What is wrong or right with it. */
export const signs = {
  error: '<circle r="13" fill="alert"/><path d="M0-6v6m0 6v.1" stroke="#fff"/>',
  high: '<circle r="13" fill="alert"/><path d="M0 6V-6m-5 5 5-5 5 5" stroke="#fff"/>',
  low: '<circle r="13" fill="#f0932b"/><path d="M0-6V6m-5-5 5 5 5-5" stroke="#fff"/>',
  missing: '<circle r="13" fill="#f0932b"/><path d="m-4-4 8 8m0-8-8 8" stroke="#fff"/>',
  done: '<circle r="13" fill="#2fae66"/><path d="m-6 0 4 5 8-9" stroke="#fff"/>',
};

/** For pictures that are shown until a step is over. */
export const movingHead = `<g><animateTransform attributeName="transform" type="translate" dur="2.4s"
  repeatCount="indefinite" values="0 0;110 0;0 0"/><rect x="52" y="80" width="22" height="20" rx="4" fill="tint"/></g>`;
