/*
 * Draws a list of marks as textured squares in one mesh, sharing a texture that holds the marks
 * side by side. Nothing is kept between calls of setMarks: each call builds all vertex data anew.
 */
import { Mesh, MeshGeometry } from 'pixi.js';
import type { Point } from '../../geometry/types';
import { MARK_COUNT, MARK_SIZE, type Mark, markTexture } from './mark-texture';

const NO_POINTS = new Float32Array(0);

export interface PlacedMark {
  position: Point;
  mark: Mark;
}

/** Marks at points of the world. They have the same size on the screen at every zoom. */
export class MarkMesh extends Mesh<MeshGeometry> {
  constructor() {
    const geometry = new MeshGeometry({ positions: NO_POINTS, uvs: NO_POINTS, indices: new Uint32Array(0) });
    super({ geometry, texture: markTexture(), eventMode: 'none' });
  }

  setMarks(marks: readonly PlacedMark[], zoom: number): void {
    const positions = new Float32Array(8 * marks.length);
    const uvs = new Float32Array(8 * marks.length);
    const indices = new Uint32Array(6 * marks.length);
    // The size is in world units, so marks must be set again after a zoom: at zoom 2 they are 16 /
    // 2 = 8 units wide.
    const size = MARK_SIZE / zoom;
    for (let index = 0; index < marks.length; index++) {
      const { position, mark } = marks[index]!;
      const left = position.x - size / 2;
      const top = position.y - size / 2;
      // With four marks, mark 2 spans 0.5 to 0.75 of the texture's width.
      const from = mark / MARK_COUNT;
      const to = (mark + 1) / MARK_COUNT;
      positions.set([left, top, left + size, top, left + size, top + size, left, top + size], 8 * index);
      uvs.set([from, 0, to, 0, to, 1, from, 1], 8 * index);
      const first = 4 * index;
      // Two triangles share a diagonal. The second mark gets 4, 5, 6 and 4, 6, 7.
      indices.set([first, first + 1, first + 2, first, first + 2, first + 3], 6 * index);
    }
    this.geometry.uvs = uvs;
    this.geometry.positions = positions;
    this.geometry.indices = indices;
  }

  override destroy(): void {
    // Held here because Mesh drops its geometry when destroyed. Without options, the shared
    // texture survives for other meshes.
    const { geometry } = this;
    super.destroy();
    geometry.destroy(true);
  }
}
