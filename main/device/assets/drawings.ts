/**
 * The shapes that pictures are put together from, each about 100 units wide and high around its centre.
 * The colours "tint", "body", "edge" and "paper" are filled in by machine and theme.
 */
export const shapes = {
  laser: `<path d="M-42 38v6M42 38v6" stroke="edge" stroke-width="8"/>
    <rect x="-50" y="-30" width="100" height="70" rx="10" fill="body"/>
    <path d="M-50 8V-20a10 10 0 0 1 10-10h80a10 10 0 0 1 10 10V8z" fill="tint"/>
    <path d="M-38-18H38" stroke="paper" stroke-opacity=".45" stroke-width="3"/>
    <rect x="-7" y="-20" width="14" height="13" rx="3" fill="body"/><path d="M0-7V8" stroke="paper" stroke-width="3"/>
    <circle cx="36" cy="24" r="5" fill="tint"/><path d="M-36 24H2" stroke="edge"/>`,
  printer: `<path d="M-28-8v-34h56v34z" fill="paper" stroke="edge"/>
    <rect x="-50" y="-16" width="100" height="46" rx="10" fill="body"/>
    <path d="M-50 2v-8a10 10 0 0 1 10-10h80a10 10 0 0 1 10 10v8z" fill="tint"/>
    <path d="M-30 18h60v28h-60z" fill="paper" stroke="edge"/>
    <path d="M-18 28h36M-18 37h20" stroke="tint"/>`,
  press: `<path d="M-34 38v6M34 38v6" stroke="edge" stroke-width="8"/>
    <path d="M42 24v-34" stroke="edge" stroke-width="8"/><rect x="-50" y="20" width="100" height="20" rx="8" fill="body"/>
    <rect x="-42" y="11" width="74" height="9" rx="3" fill="paper" stroke="edge"/>
    <path d="M-30-22v-12h36v12" stroke="edge" stroke-width="6"/>
    <path d="M-48-8a14 14 0 0 1 14-14h76a8 8 0 0 1 8 8v6z" fill="tint"/><rect x="-42" y="-8" width="74" height="9" rx="3" fill="body"/>`,
  craft: `<path d="M-42 38v6M42 38v6" stroke="edge" stroke-width="8"/>
    <path d="M-44 20v-44M44 20v-44" stroke="edge" stroke-width="8"/><rect x="-50" y="16" width="100" height="24" rx="8" fill="body"/>
    <rect x="-50" y="-38" width="100" height="18" rx="8" fill="tint"/>
    <rect x="-26" y="-26" width="18" height="24" rx="3" fill="body" stroke="edge"/><path d="M-17 4v10" stroke="tint"/>
    <rect x="6" y="-26" width="22" height="20" rx="3" fill="paper" stroke="edge"/><path d="M11-14v4M17-14v4M23-14v4" stroke="tint"/>`,
  phone: `<rect x="-25" y="-46" width="50" height="92" rx="10" fill="body" stroke="edge"/>
    <rect x="-18" y="-34" width="36" height="64" rx="3" fill="paper"/><path d="M-6 38H6" stroke="edge"/>`,
  bluetooth: `<circle r="30" fill="tint"/>
    <path d="M-10-9 10 9 0 19v-38L10-9-10 9" stroke="paper"/>`,
  wifi: `<path d="M-34-8a48 48 0 0 1 68 0M-21 7a30 30 0 0 1 42 0" stroke="tint" stroke-width="8"/>
    <circle cy="24" r="7" fill="tint"/>`,
  cable: `<path d="M-50 0h26M24 0h26" stroke="edge" stroke-width="8"/>
    <rect x="-26" y="-15" width="34" height="30" rx="5" fill="tint"/>
    <rect x="8" y="-9" width="18" height="18" rx="2" fill="body" stroke="edge"/>`,
  account: `<circle r="34" fill="body"/><circle cy="-8" r="12" fill="tint"/><path d="M-22 22a22 18 0 0 1 44 0z" fill="tint"/>`,
  cloud: `<path d="M-26 24a19 19 0 0 1-3-38 30 30 0 0 1 57-4 21 21 0 0 1 0 42z" fill="body" stroke="edge"/>`,
  pin: `<path d="M0 40C-22 12-28 2-28-10a28 28 0 0 1 56 0C28 2 22 12 0 40z" fill="tint"/><circle cy="-10" r="10" fill="paper"/>`,
  glass: `<circle cx="-6" cy="-6" r="27" fill="paper" fill-opacity=".6" stroke="tint" stroke-width="7"/>
    <path d="m15 15 20 20" stroke="tint" stroke-width="9"/>`,
  clock: `<circle r="36" fill="body" stroke="edge"/><path d="M0-20V0l13 9" stroke="tint" stroke-width="6"/>`,
  sheet: `<rect x="-30" y="-40" width="60" height="80" rx="5" fill="paper" stroke="edge"/>
    <path d="M-16-16h32M-16 0h32M-16 16h16" stroke="tint"/>`,
  target: `<circle r="28" stroke="tint" stroke-width="5"/><circle r="6" fill="tint"/>
    <path d="M0-42v20M0 22v20M-42 0h20M22 0h20" stroke="edge"/>`,
};

/** Small signs at the corner of a scene's last shape. */
export const badges = {
  done: '<circle r="16" fill="#2fae66" stroke="paper"/><path d="m-7 0 5 6 9-11" stroke="#fff"/>',
  failed: '<circle r="16" fill="#e5484d" stroke="paper"/><path d="m-6-6 12 12m0-12L-6 6" stroke="#fff"/>',
};

/** What a picture shows: shapes side by side, and what became of them. */
export interface Scene {
  /** "machine" is the drawing of the model whose picture it is. */
  shapes: ('machine' | keyof typeof shapes)[];
  badge?: keyof typeof badges;
  /** The last shape moves, because something is going on. */
  isMoving?: boolean;
  /** The same picture serves both themes. */
  isThemeless?: boolean;
}
