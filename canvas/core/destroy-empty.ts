import type { Container } from 'pixi.js';

/** Destroys a container that has lost its last display, and those around it that are then empty, too. Layers stay. */
export function destroyEmpty(container: Container | null, layers: readonly Container[]): void {
  let at = container;
  while (at && !layers.includes(at) && at.children.length === 0) {
    const { parent } = at;
    at.destroy();
    at = parent;
  }
}
