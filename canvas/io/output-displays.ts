import type { Container } from 'pixi.js';
import type { Display } from '../displays/display';
import type { DisplayJSON } from '../vocab/display-json';

/** What stands for several displays: a parametric component. */
export type Composed = Display & {
  getOutputElements(): Display[];
  flattenToJSON(
    container: Container,
    options: { releaseComponent: boolean; texture: boolean },
  ): DisplayJSON[];
};

export const isComposed = (display: Display): display is Composed => 'getOutputElements' in display;

/** What machines and files get: of a component its parts. */
export function flattenOutputElements(displays: readonly Display[]): Display[] {
  return displays.flatMap((display) => (isComposed(display) ? display.getOutputElements() : display));
}

/** The parts as displays of their own, where they are. */
export const releasedRecords = (component: Composed, container: Container): DisplayJSON[] =>
  component.flattenToJSON(container, { releaseComponent: true, texture: true });
