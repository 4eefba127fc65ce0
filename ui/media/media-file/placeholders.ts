/**
 * Builds small pictures as data addresses, so that they need no request. The colours contain “#”,
 * which would begin a fragment if it were not encoded. Drawings use a 32 by 32 grid whatever the
 * `size`.
 */
const picture = (size: number, drawing: string) =>
  `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" width="${size}" height="${size}" viewBox="0 0 32 32">${drawing}</svg>`)}`;

/** A file that is neither image nor video. */
export const FILE_PICTURE = picture(
  160,
  '<rect width="32" height="32" fill="#e3e3e7"/><path d="M10 6h8l5 5v15H10z" fill="#fff"/><path d="M18 6l5 5h-5z" fill="#b3b3bb"/><path d="M13 16h7M13 19h7M13 22h4" stroke="#b3b3bb" stroke-linecap="round"/>',
);

/** A video without a thumbnail. */
export const VIDEO_PICTURE = picture(
  128,
  '<rect width="32" height="32" fill="#53535c"/><path d="M7 10h13v12H7zM21 14l5-3v10l-5-3z" fill="#8d8d96"/>',
);

/**
 * With `evenodd`, the triangle is a hole in the disc.
 */
export const PLAY_PICTURE = picture(
  32,
  '<path fill="#C4C4C4" fill-rule="evenodd" d="M16 3a13 13 0 100 26 13 13 0 000-26zM13 10.5v11l9-5.5z"/>',
);
