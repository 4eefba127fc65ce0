/*
 * Lets a display that holds others answer for them: its bounds grow by those of its visible
 * children, and a hit test is passed down to them, through nested containers as well.
 */
import type { Rectangle } from 'pixi.js';
import { applyMatrix, invertMatrix } from '../geometry/matrix';
import type { Point } from '../geometry/types';
import type { DisplayPatch } from '../vocab/display-json';
import { DisplayType, PointEventsMode } from '../vocab/display-types';
import { Display } from './display';

/** The base of displays that are made of other ones. */
export class ContainerDisplay extends Display {
  /**
   * Children that are plain Pixi containers are left out.
   */
  override get displays(): Display[] {
    return this.children.filter((child) => child instanceof Display);
  }

  clear(): void {
    for (const child of this.children) (child as { clear?(): void }).clear?.();
  }

  done(): void {
    throw new Error('Method not implemented.');
  }

  override parseJSON(record: DisplayPatch): void {
    super.parseJSON(record);
    this.refineCurves();
  }

  override getStrokeBounds(): Rectangle {
    const box = super.getStrokeBounds();
    for (const child of this.displays) if (child.visible) box.enlarge(child.getStrokeBounds());
    return box;
  }

  override containsPointExact(point: Point): boolean {
    return this.displays.some((child) => {
      // An unfilled shape can't be hit unless its pointEvents is ALL. Components have no fill of
      // their own, so they are let through and test their parts.
      const isSolid =
        child.hasVisibleFill() ||
        child.pointEvents === PointEventsMode.ALL ||
        child.type === DisplayType.BITMAP ||
        child.type === DisplayType.COMPONENT;
      if (!isSolid || !child.visible) return false;
      // The point is in this container's coordinates and the child wants its own, so its matrix
      // must be current before it is inverted. For a child moved by 100, x 130 becomes 30.
      child.updateLocalTransform();
      return child.containsPointExact(applyMatrix(invertMatrix(child.localTransform), point));
    });
  }
}
