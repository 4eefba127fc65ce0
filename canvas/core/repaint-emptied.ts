import type { Container } from 'pixi.js';
import type { CanvasContext } from './canvas-context';

/** What keeps a canvas of its own, such as a picture with effects. */
type Painted = Container & { repaintIfBlank?(): void };

function repaintIn(node: Painted): void {
  node.repaintIfBlank?.();
  for (const child of node.children) repaintIn(child);
}

/**
 * Phones may end the process that holds all canvases while the app is hidden. They come back blank, and only the graphics
 * context reports that it was lost.
 */
export function repaintEmptied({ surface, view }: CanvasContext): () => void {
  const repaint = () => repaintIn(view);
  surface.canvas?.addEventListener('webglcontextrestored', repaint);
  return () => surface.canvas?.removeEventListener('webglcontextrestored', repaint);
}
