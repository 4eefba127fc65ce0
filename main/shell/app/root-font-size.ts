/**
 * Sets the root font size from the page's width: 1200 pixels give 32px, 1001 to 1079 give 20px,
 * and less gives 16px.
 */
function rootFontSize(width: number): string {
  if (width >= 1080) return `${(width * 16) / 600}px`;
  return width > 1000 ? '20px' : '16px';
}

/**
 * A width of 0, as before layout, counts as 375 and gives 16px.
 */
export function applyRootFontSize(): void {
  const root = document.documentElement;
  root.style.fontSize = rootFontSize(root.clientWidth || 375);
}
