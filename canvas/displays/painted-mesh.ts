import { type ColorSource, Mesh, MeshGeometry, Texture, type Topology } from 'pixi.js';
import type { Matrix } from '../geometry/types';
import type { Triangles } from '../kit/tessellator';
import type { GradientTexture } from '../paint/gradient-painter';

/**
 * Meshes with up to this many vertices share draw calls with their neighbours. Copying larger ones takes longer than a draw
 * call.
 */
const MOST_SHARED_VERTICES = 10_000;

const NO_POINTS = new Float32Array(0);
const NO_INDICES = new Uint32Array(0);

/** Triangles or lines in one colour or gradient. The colour is a tint, so changing it doesn't touch the geometry. */
export class PaintedMesh extends Mesh<MeshGeometry> {
  constructor(topology: Topology = 'triangle-list') {
    const geometry = new MeshGeometry({
      positions: NO_POINTS,
      uvs: NO_POINTS,
      indices: NO_INDICES,
      topology,
    });
    super({ geometry, texture: Texture.WHITE, eventMode: 'none', renderable: false });
  }

  setShape({ vertices, elements }: Triangles): void {
    const { geometry } = this;
    const { indices } = geometry;
    const isOther = elements.some((element, at) => element !== indices[at]);
    // If the number of triangles is the same, the scene graph wouldn't notice the change, and draw the old triangles with
    // the new points.
    if (isOther && this.parentRenderGroup) this.parentRenderGroup.structureDidChange = true;
    geometry.batchMode = vertices.length <= 2 * MOST_SHARED_VERTICES ? 'batch' : 'no-batch';
    geometry.uvs = zeroCoordinates(vertices.length);
    geometry.positions = vertices;
    geometry.indices = elements;
    // A draw call without indices would draw those of all its neighbours.
    this.renderable = elements.length > 0;
  }

  setColor(color: ColorSource, alpha = 1): void {
    this.texture = Texture.WHITE;
    this.tint = color;
    this.alpha = alpha;
  }

  setGradient({ texture, matrix }: GradientTexture): void {
    const { geometry } = this;
    geometry.uvs = textureCoordinates(geometry.positions, matrix, texture);
    this.texture = texture;
    this.tint = 0xffffff;
    this.alpha = 1;
  }

  override destroy(): void {
    const { geometry } = this;
    super.destroy();
    geometry.destroy(true);
  }
}

let zeros = new Float32Array(1024);

/** Plain colours need texture coordinates, but their values don't matter. So all meshes share the same zeros. */
function zeroCoordinates(length: number): Float32Array {
  if (length > zeros.length) zeros = new Float32Array(2 * length);
  return zeros.subarray(0, length);
}

function textureCoordinates(
  positions: Float32Array,
  { a, b, c, d, tx, ty }: Matrix,
  { width, height }: Texture,
): Float32Array {
  const uvs = new Float32Array(positions.length);
  for (let at = 0; at < positions.length; at += 2) {
    const x = positions[at]!;
    const y = positions[at + 1]!;
    uvs[at] = (a * x + c * y + tx) / width;
    uvs[at + 1] = (b * x + d * y + ty) / height;
  }
  return uvs;
}
