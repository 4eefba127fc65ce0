/*
 * Composes an SVG from the drawings and returns it as a data URL, so a picture needs no file or
 * request. Pieces are stacked in the order in which they are pushed, later ones on top, and colour
 * words are replaced at the end.
 */
import { machines, movingHead, parts, signs } from './drawings';

const THEMES = {
  light: { body: '#dfe3ea', edge: '#8f98a8', paper: '#ffffff', alert: '#e5484d' },
  dark: { body: '#4a505c', edge: '#8d95a4', paper: '#23262d', alert: '#ff6369' },
};
export type PictureTheme = keyof typeof THEMES;

/** A picture of a machine. The part that it is about is drawn below the machine's right corner. */
export interface FilmScene {
  machine?: keyof typeof machines;
  part?: keyof typeof parts;
  sign?: keyof typeof signs;
  isMoving?: boolean;
}

const place = (x: number, y: number, drawing: string, scale = 1) =>
  `<g transform="translate(${x} ${y}) scale(${scale})">${drawing}</g>`;

/** The address of the picture. */
export function drawFilmPrinter(scene: FilmScene, tint: string, theme: PictureTheme): string {
  const { machine = 'printer', part, sign, isMoving } = scene;
  const drawings = [machines[machine]];
  if (isMoving) drawings.push(movingHead);
  if (part) {
    const lens = '<circle r="38" fill="paper" stroke="tint"/>';
    drawings.push(place(190, 106, lens + parts[part]));
  }
  // With a part, the sign sits on the rim of its lens; alone, it is enlarged over the machine.
  if (sign) drawings.push(part ? place(218, 80, signs[sign]) : place(120, 84, signs[sign], 2.6));
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 20 240 130" fill="none" stroke-width="4" stroke-linecap="round" stroke-linejoin="round">${drawings.join('')}</svg>`;
  const colors: Record<string, string> = { tint, ...THEMES[theme] };
  // Matches only a whole quoted value, so `"#fff"` stays as it is.
  const colored = svg.replace(/"(tint|body|edge|paper|alert)"/g, (_, name) => `"${colors[name]}"`);
  // Encoding is needed because a bare `#` of a colour would end the URL's data.
  return `data:image/svg+xml,${encodeURIComponent(colored)}`;
}
