import type { CanvasContext } from './canvas-context';

/** Answers later on whether the project that is open now still is: what was begun for it belongs to no other. */
export function followProject({ scene, view }: CanvasContext): () => boolean {
  const { project } = scene;
  return () => !view.destroyed && scene.project === project;
}
