/*
 * Puts markup and a download link into a small HTML page and logs its blob address; a canvas is
 * first written as PNG.
 */
import { createTaggedLogger } from '@/common/log';

const log = createTaggedLogger('[preview]');

const STYLE = 'img { max-width: 100%; outline: 1px solid red; }';

/** For developers: logs the address of a page that shows the markup and offers the file. */
export function logPreviewLink(html: string, blob: Blob, name = 'preview'): void {
  const link = Object.assign(document.createElement('a'), {
    href: URL.createObjectURL(blob),
    download: name,
    textContent: 'Download',
  });
  const page = `<!doctype html><meta charset="utf-8"><style>${STYLE}</style><p>${link.outerHTML}</p>${html}`;
  log.log('Preview Link: %o', URL.createObjectURL(new Blob([page], { type: 'text/html' })));
}

export function previewCanvasAsImage(canvas: HTMLCanvasElement): void {
  canvas.toBlob((blob) => {
    // The browser gives null if it can't write the canvas, for example when one side is 0. Nothing
    // is logged then.
    if (blob) logPreviewLink(`<img src="${URL.createObjectURL(blob)}">`, blob, 'preview.png');
  });
}
