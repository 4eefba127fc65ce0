/**
 * Sizes are given in rem, and the root font differs from page to page: what a script needs of them is read
 * from the page. In fractions of a pixel, and untouched by a transition that scales the element.
 */
export function sizeOf(element: Element): { width: number; height: number } {
  const { width, height } = getComputedStyle(element);
  return { width: Number.parseFloat(width) || 0, height: Number.parseFloat(height) || 0 };
}

/** The pixels of one rem. */
export function remInPixels(): number {
  return Number.parseFloat(getComputedStyle(document.documentElement).fontSize);
}

/** Whether the text of an element takes more than one line. */
export function isMultiLine(element: HTMLElement): boolean {
  const style = getComputedStyle(element);
  const [fontSize, lineHeight, top, bottom] = [
    style.fontSize,
    style.lineHeight,
    style.paddingTop,
    style.paddingBottom,
  ].map((length) => Number.parseFloat(length));
  return element.clientHeight - top! - bottom! > 1.5 * (lineHeight || 1.5 * fontSize!);
}
