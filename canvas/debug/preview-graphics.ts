/*
 * Turns a picture in one of several forms into a small HTML page and logs the page's blob address
 * to the console. The source is first reduced to a kind, markup for the page and a download
 * address; these then go into the page's template together with the display options. Pixel data
 * takes a detour through a canvas, and path data is wrapped in an SVG. The entry function is also
 * set on the global object, so that it can be called from the console.
 */
import { escapeHtml } from '@/common/escape-html';
import { measureSvgPathBBox } from '../geometry/path-data';

export type PreviewSource = string | HTMLCanvasElement | HTMLImageElement | ImageData;

export interface PreviewOptions {
  title?: string;
  /** The image format, for a canvas or for pixels. */
  type?: string;
  quality?: number;
  backgroundColor?: string;
  /** The largest size of pictures in pixels. Null means no limit. */
  imgMaxSize?: number | null | { width?: number | null; height?: number | null };
  fileName?: string;
  logDownloadLink?: boolean;
  logResult?: boolean;
  autoOpen?: boolean;
}

interface Picture {
  kind: string;
  /** Markup of the page. */
  content: string;
  download: string;
}

const svgAddress = (svg: string) => `data:image/svg+xml,${encodeURIComponent(svg)}`;
const imageOf = (address: string) => `<img src="${escapeHtml(address)}">`;

/** For developers: makes a page that shows the graphics, and logs its address. */
export async function previewGraphics(
  graphics: PreviewSource | null | undefined,
  options: PreviewOptions = {},
): Promise<{ title?: string; preview?: string }> {
  // Also an empty string ends here: no page is made and nothing is logged.
  if (!graphics) return {};
  const { kind, content, download } = describe(graphics, options);
  const { title = kind, logDownloadLink, logResult, autoOpen } = options;
  const page = new Blob([pageOf(title, content, download, options)], { type: 'text/html' });
  const preview = URL.createObjectURL(page);
  console.group('[ PreviewGraphics ]', title);
  console.log('Preview Link: %o', preview);
  if (logDownloadLink) console.log('Download Link: %o', download);
  if (logResult) console.log('result:', { title, content, preview, download });
  console.groupEnd();
  if (autoOpen) window.open(preview);
  return { title, preview };
}

function describe(graphics: PreviewSource, { type, quality }: PreviewOptions): Picture {
  if (typeof graphics === 'string') return describeText(graphics);
  if (graphics instanceof HTMLCanvasElement) {
    // Without a type the browser writes PNG, for which the quality has no effect.
    const address = graphics.toDataURL(type, quality);
    return { kind: 'Canvas', content: imageOf(address), download: address };
  }
  if (graphics instanceof HTMLImageElement) {
    return { kind: 'Img', content: graphics.outerHTML, download: graphics.src };
  }
  if (graphics instanceof ImageData) {
    const canvas = document.createElement('canvas');
    canvas.width = graphics.width;
    canvas.height = graphics.height;
    canvas.getContext('2d')?.putImageData(graphics, 0, 0);
    // The inner call reports a canvas, so `kind` has to come after the spread to replace it.
    return { ...describe(canvas, { type, quality }), kind: 'ImageData' };
  }
  throw new Error('Invalid graphics type');
}

function describeText(text: string): Picture {
  if (text.startsWith('data:image/')) return { kind: 'DataURL', content: imageOf(text), download: text };
  if (text.startsWith('blob:')) return { kind: 'BlobURL', content: imageOf(text), download: text };
  // Path data is recognised by a capital M at its start; other text that got this far is taken as
  // SVG markup.
  if (!text.startsWith('M')) return { kind: 'SVG', content: text, download: svgAddress(text) };
  const { x, y, width, height } = measureSvgPathBBox(text);
  // The view box is the path's own box, so a path of 10 units fills the page like one of 1000. The
  // non-scaling stroke keeps the line equally thin in both.
  const content =
    `<svg xmlns="http://www.w3.org/2000/svg" width="100%" height="100%" viewBox="${x} ${y} ${width} ${height}">` +
    `<path d="${escapeHtml(text)}" fill="none" stroke="#000" vector-effect="non-scaling-stroke"/></svg>`;
  return { kind: 'SVG Path', content, download: svgAddress(content) };
}

function pageOf(
  title: string,
  content: string,
  download: string,
  {
    backgroundColor = 'rgb(255, 255, 255)',
    imgMaxSize = 600,
    fileName = `preview_${Date.now()}`,
  }: PreviewOptions,
): string {
  // A number or null counts for both sides. In an object, a side that is left out gets 600, while
  // null lifts its limit: { width: 200, height: null } gives `max-width: 200px;` and no rule for
  // the height.
  const { width = 600, height = 600 } =
    typeof imgMaxSize === 'object' && imgMaxSize ? imgMaxSize : { width: imgMaxSize, height: imgMaxSize };
  const limit = (side: string, size: number | null) => (size === null ? '' : `max-${side}: ${size}px;`);
  return `<!doctype html>
<title>${escapeHtml(title)}</title>
<style>
  body { display: flex; flex-direction: column; align-items: center; padding: 20px; background: ${backgroundColor}; }
  h1 { position: fixed; top: 0; }
  a { position: fixed; top: 20px; right: 20px; }
  img, svg { background: #eee; ${limit('width', width)} ${limit('height', height)} }
</style>
<h1>${escapeHtml(title)}</h1>
<a href="${escapeHtml(download)}" download="${escapeHtml(fileName)}">Download</a>
${content}`;
}

Object.assign(globalThis, { previewGraphics });
