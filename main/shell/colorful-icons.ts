/*
 * Builds one hidden SVG with icons of several colours and adds it to the page once, so that other
 * markup can show a symbol by its id. The sprite is put together as text when the module loads,
 * from small helpers for discs and gradients. injectColorfulIcons only decides when to insert it:
 * at once, or after the document has been parsed.
 */
import { createLogger } from '@/main/bridge/logger';

const logger = createLogger('[ColorfulIcons]');

const CROSS = '<path d="m8.5 8.5 7 7m0-7-7 7"/>';
/**
 * The tiny stroke of length 0.1 shows as a dot, because disc() draws the signs with round line
 * ends.
 */
const INFO = '<path d="M12 11v5M12 7.5v.1"/>';
const TICK = '<path d="m7.5 12.3 3 3 6-6.3"/>';
const ALERT = '<path d="M12 7v6M12 16.4v.1"/>';

/**
 * A white sign on a filled circle. With "currentColor" as the fill, the disc takes the text colour
 * of the place where it is used.
 */
function disc(id: string, color: string, sign: string): string {
  const stroke = 'fill="none" stroke="#fff" stroke-width="2" stroke-linecap="round" stroke-linejoin="round"';
  return `<symbol id="${id}" viewBox="0 0 24 24"><circle cx="12" cy="12" r="10" fill="${color}"/><g ${stroke}>${sign}</g></symbol>`;
}

function gradient(id: string, colors: string[]): string {
  // Spreads the colours evenly: two get the offsets 0 and 1, and eight get steps of 1/7. At least
  // two are needed, as a single one would divide 0 by 0.
  const stops = colors.map((color, i) => `<stop offset="${i / (colors.length - 1)}" stop-color="${color}"/>`);
  return `<linearGradient id="${id}">${stops.join('')}</linearGradient>`;
}

/**
 * Four bars of growing opacity, at x = 2, 7, 12 and 17. Each is 5 wide, so they join without gaps
 * and end at 22.
 */
const BANDS = [0.1, 0.4, 0.7, 1].map(
  (opacity, i) => `<rect x="${2 + i * 5}" y="4" width="5" height="16" fill="#202020" opacity="${opacity}"/>`,
);
const CORNERS =
  '<path d="M3 8V3h5M16 3h5v5M21 16v5h-5M8 21H3v-5" fill="none" stroke="#000" stroke-width="2"/>';
/**
 * Red stands at both ends, so that the range of hues closes like a colour wheel.
 */
const HUES = ['red', 'yellow', 'lime', 'cyan', 'blue', 'violet', 'magenta', 'red'];

/** Icons with more than one colour. They are used by their ids. */
const colorfulIconSprite = `<svg xmlns="http://www.w3.org/2000/svg" width="0" height="0"><defs>
${gradient('ai-shade', ['#4D25FF', '#8923FE'])}
${gradient('hue-shade', HUES)}
</defs>
<symbol id="ai-shade-colorful" viewBox="0 0 24 24"><rect x="1" y="5" width="22" height="14" rx="7" fill="url(#ai-shade)"/><path d="m6.5 15.5 2.5-7 2.5 7m-4.2-2.2h3.4M15.5 8.5v7" fill="none" stroke="#fff" stroke-width="1.6"/></symbol>
<symbol id="grey-gradient-colorful" viewBox="0 0 24 24">${BANDS.join('')}</symbol>
${disc('msg-error-colorful', '#F25050', CROSS)}
${disc('msg-info-colorful', '#007AFF', INFO)}
${disc('msg-info-duotone-colorful', 'currentColor', INFO)}
${disc('msg-success-colorful', '#00C767', TICK)}
${disc('msg-success-duotone-colorful', 'currentColor', TICK)}
${disc('msg-warning-colorful', '#FF7C23', ALERT)}
<symbol id="processing-area-colorful" viewBox="0 0 24 24"><rect x="5" y="5" width="14" height="14" fill="#fff" stroke="#000"/>${CORNERS}</symbol>
<symbol id="saturation-shade-colorful" viewBox="0 0 24 24"><circle cx="12" cy="12" r="10" fill="url(#hue-shade)"/></symbol>
</svg>`;

let isInjected = false;

function inject(): void {
  // A second copy would put every id on the page twice, so later calls end here.
  if (isInjected) return;
  isInjected = true;
  const holder = document.createElement('div');
  // Not "display: none", as the gradients would not be drawn then.
  holder.style.cssText = 'position: absolute; width: 0; height: 0; overflow: hidden';
  holder.setAttribute('aria-hidden', 'true');
  holder.innerHTML = colorfulIconSprite;
  document.body.append(holder);
  logger.log('Colorful icons initialized');
}

export function injectColorfulIcons(): void {
  // Without a DOM, as on a server, there is nothing to add to.
  if (typeof document === 'undefined') return;
  // While the document is loading, its body may not exist yet, and inject() appends to the body.
  if (document.readyState === 'loading')
    document.addEventListener('DOMContentLoaded', inject, { once: true });
  else inject();
}
