/*
 * Turns a scene into an SVG data URL. Shapes are set side by side in cells of equal width, a badge
 * may go over the last one, and the colour names in the finished markup are then replaced
 * according to theme and tint.
 */
import type { MachineModel } from '@/ext-framework/contract/machine-model';
import { badges, type Scene, shapes } from './drawings';

const INKS = {
  light: { body: '#dfe3ea', edge: '#a3abb9', paper: '#ffffff' },
  dark: { body: '#4a505c', edge: '#7d8594', paper: '#23262d' },
};

/** The width that each shape takes up. */
const SPACING = 130;
const HEIGHT = 140;

const MOVEMENT =
  '<animateTransform attributeName="transform" type="translate" dur="2s" repeatCount="indefinite" values="-6 0;6 0;-6 0"/>';

/** The model that the picture shows, and the theme. */
export interface Look {
  machine?: NonNullable<MachineModel['picture']>['machine'];
  tint?: string;
  isDark?: boolean;
}

const place = (x: number, y: number, drawing: string) => `<g transform="translate(${x} ${y})">${drawing}</g>`;

/** The picture of a scene, as a data URL. */
export function drawPicture(scene: Scene, { machine = 'laser', tint = '#3b77f4', isDark }: Look): string {
  const colors: Record<string, string> = { tint, ...INKS[isDark && !scene.isThemeless ? 'dark' : 'light'] };
  const last = scene.shapes.length - 1;
  // Middle of a cell: indexes 0 and 1 give 65 and 195, and `last + 0.5` gives the right edge, here
  // 260.
  const centre = (index: number) => (index + 0.5) * SPACING;
  const parts = scene.shapes.map((shape, index) => {
    const drawing = shapes[shape === 'machine' ? machine : shape];
    const isMoving = scene.isMoving && index === last;
    // The animation replaces its parent's transform, so it gets an inner group. Directly in the
    // placed group it would pull the shape out of its cell.
    return place(centre(index), HEIGHT / 2, isMoving ? `<g>${MOVEMENT}${drawing}</g>` : drawing);
  });
  if (scene.badge) parts.push(place(centre(last) + 36, HEIGHT / 2 + 34, badges[scene.badge]));
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${centre(last + 0.5)} ${HEIGHT}" fill="none" stroke-width="4" stroke-linecap="round" stroke-linejoin="round">${parts.join('')}</svg>`;
  // Must come before the encoding, which turns the quotes into %22. Only whole quoted values
  // match, so `none` and the badges' fixed colours stay.
  const colored = svg.replace(/"(tint|body|edge|paper)"/g, (_, ink) => `"${colors[ink]}"`);
  return `data:image/svg+xml,${encodeURIComponent(colored)}`;
}
