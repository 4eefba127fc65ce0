const STYLE = `
  #preview { position: fixed; top: 0; left: 0; z-index: 99999; pointer-events: none; }
  #preview canvas { max-width: 160px; max-height: 160px; }
`;

/** For developers: shows an element above the page, to look at something that is made off screen. */
export function previewElement(element: Element): void {
  if (!document.getElementById('preview-style')) {
    const style = document.createElement('style');
    style.id = 'preview-style';
    style.textContent = STYLE;
    document.head.append(style);
  }
  let overlay = document.getElementById('preview');
  if (!overlay) {
    overlay = document.createElement('div');
    overlay.id = 'preview';
    document.body.append(overlay);
  }
  overlay.append(element);
}

Object.assign(globalThis, { previewElement });
