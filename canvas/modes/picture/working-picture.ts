import { ImageSource, type Renderer, Sprite, Texture, type WebGLRenderer } from 'pixi.js';
import type { Rect } from '../../geometry/types';

/** As a fraction of the surface. If a larger part has changed, sending the whole picture is faster. */
const LARGE_PART = 0.25;

/** The picture on which the tools paint. Its own coordinates are pixels of the surface. */
export class WorkingPicture extends Sprite {
  readonly context: CanvasRenderingContext2D;

  constructor(
    readonly surface: HTMLCanvasElement,
    private readonly renderer: () => Renderer | undefined,
  ) {
    super({ label: 'imageProcessPicture', eventMode: 'none' });
    this.context = surface.getContext('2d', { willReadFrequently: true })!;
    this.renew();
  }

  /** Shows what was painted. For a large photo, only the changed part is sent to the graphics card. */
  refresh(painted?: Rect): void {
    const { source } = this.texture;
    if (source.width !== this.surface.width || source.height !== this.surface.height) this.renew();
    else if (!painted || this.shareOf(painted) > LARGE_PART) source.update();
    else if (this.shareOf(painted) > 0) this.patch(painted);
  }

  private shareOf({ width, height }: Rect): number {
    return (width * height) / (this.surface.width * this.surface.height);
  }

  private renew(): void {
    const { texture } = this;
    const source = new ImageSource({ resource: this.surface, autoGenerateMipmaps: true });
    this.texture = new Texture({ source });
    if (texture !== Texture.EMPTY) texture.destroy(true);
  }

  private patch({ x, y, width, height }: Rect): void {
    const { source } = this.texture;
    const { gl, texture } = (this.renderer() ?? {}) as Partial<WebGLRenderer>;
    if (!gl || !texture) {
      source.update();
      return;
    }
    const pixels = this.context.getImageData(x, y, width, height);
    // Another texture is bound first, which makes sure that the texture unit is active.
    texture.bindSource(Texture.EMPTY.source, 0);
    texture.bindSource(source, 0);
    const isPremultiplied = gl.getParameter(gl.UNPACK_PREMULTIPLY_ALPHA_WEBGL);
    gl.pixelStorei(gl.UNPACK_PREMULTIPLY_ALPHA_WEBGL, true);
    gl.texSubImage2D(gl.TEXTURE_2D, 0, x, y, gl.RGBA, gl.UNSIGNED_BYTE, pixels);
    gl.pixelStorei(gl.UNPACK_PREMULTIPLY_ALPHA_WEBGL, isPremultiplied);
    gl.generateMipmap(gl.TEXTURE_2D);
  }

  override destroy(): void {
    if (this.destroyed) return;
    const { texture } = this;
    super.destroy();
    texture.destroy(true);
  }
}
