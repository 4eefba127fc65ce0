import type { Container } from 'pixi.js';

/** A container that lost its last display goes too, and so on upwards, but never a layer. */
export function destroyEmpty(container: Container | null, layers: readonly Container[]): void {
  let at = container;
  while (at && !layers.includes(at) && at.children.length === 0) {
    const { parent } = at;
    at.destroy();
    at = parent;
  }
}
