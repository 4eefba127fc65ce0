/**
 * The size of an element in fractions of a pixel. It is read from the page, as sizes are given in rem, and pages have
 * different root fonts. Transitions that scale the element don't change it.
 */
export function sizeOf(element: Element): { width: number; height: number } {
  const { width, height } = getComputedStyle(element);
  return { width: Number.parseFloat(width) || 0, height: Number.parseFloat(height) || 0 };
}

/** The size of one rem in pixels. */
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
