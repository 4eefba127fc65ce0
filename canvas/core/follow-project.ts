import type { CanvasContext } from './canvas-context';

/**
 * Returns a function that tells whether the present project is still open. Work that was started for it must not change
 * another project.
 */
export function followProject({ scene, view }: CanvasContext): () => boolean {
  const { project } = scene;
  return () => !view.destroyed && scene.project === project;
}
