const AI_COLORS = ['#4D25FF', '#8923FE'];
const HUES = ['red', 'yellow', 'lime', 'cyan', 'blue', 'violet', 'magenta', 'red'];

/** A drawing with its own grid, which doesn't depend on the view box around it. */
function shade(name: string, colors: string[], draw: (fill: string) => string): string {
  const id = `${name}-gradient`;
  const stops = colors.map(
    (color, index) => `<stop offset="${index / (colors.length - 1)}" stop-color="${color}"/>`,
  );
  return `<svg viewBox="0 0 24 24"><linearGradient id="${id}">${stops.join('')}</linearGradient>${draw(`url(#${id})`)}</svg>`;
}

/** Drawings by name. These are rendered directly, not taken from the page's sprite. */
export const colourfulIconTable: Record<string, string | undefined> = {
  'ai-shade-colorful': shade(
    'ai-shade-colorful',
    AI_COLORS,
    (fill) =>
      `<path fill="${fill}" d="M8 5h8a7 7 0 0 1 0 14H8A7 7 0 0 1 8 5Z"/><path fill="none" stroke="#fff" stroke-width="1.6" d="m6.5 15.5 2.5-7 2.5 7m-4.2-2.2h3.4m4.8-4.8v7"/>`,
  ),
  'saturation-shade-colorful': shade(
    'saturation-shade-colorful',
    HUES,
    (fill) => `<path fill="${fill}" d="M12 2a10 10 0 1 1 0 20 10 10 0 0 1 0-20Z"/>`,
  ),
};
