import type { Box } from './types';

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };

/** Escaped, as path data and fill rules may come from shared project files. */
const attribute = (text: string) => text.replace(/[&<>"]/g, (char) => ENTITIES[char]!);

export function outlinePathSvg(pathData: string): string {
  return `<path fill="none" stroke="#000" stroke-width="1" d="${attribute(pathData)}"/>`;
}

export function fillPathSvg(pathData: string, fillRule: string): string {
  return `<path fill="#000" stroke="none" fill-rule="${attribute(fillRule)}" d="${attribute(pathData)}"></path>`;
}

/** A document that shows the box; its own size is the box's unless another one is given. */
export function buildSvgDocument(
  { x, y, width, height }: Box,
  content: string,
  size = { width, height },
): string {
  const attributes = `viewBox="${x} ${y} ${width} ${height}" width="${size.width}" height="${size.height}"`;
  return `<svg xmlns="http://www.w3.org/2000/svg" ${attributes} id="fill-svg">\n${content}\n</svg>`;
}

export function rectPathData({ x, y, width, height }: Box): string {
  const right = x + width;
  const bottom = y + height;
  return `M${x}, ${y}L${right}, ${y}L${right}, ${bottom}L${x}, ${bottom}Z`;
}
