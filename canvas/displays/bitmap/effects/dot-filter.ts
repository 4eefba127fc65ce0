/*
 * Paints a picture as black dots on the graphics card. On each pass, the filter works out where
 * the sprite lies, measured in steps of the dot pattern, and the shader derives the ink from that
 * place and the brightness. So the dots stick to the picture when it is moved or zoomed. White
 * stays blank, and a brightness of 0.1 or less is solid black.
 */
import {
  defaultFilterVert,
  Filter,
  type FilterSystem,
  GlProgram,
  Matrix,
  type RenderSurface,
  type Sprite,
  type Texture,
  UniformGroup,
} from 'pixi.js';
import type { Size } from '../../../geometry/types';
import { dotStep } from './dot-screen';

/** Gets and returns premultiplied colours. Dots that are smaller than the screen's pixels are mixed to grey. */
const FRAGMENT = `
in vec2 vTextureCoord;
out vec4 finalColor;

uniform sampler2D uTexture;
uniform highp vec4 uInputPixel;
uniform mat3 uStepMatrix;

float inkAt(float brightness, vec2 place) {
  return clamp(brightness * 10.0 - 5.0 + sin(place.x) * sin(place.y) * 4.0, 0.0, 1.0);
}

void main(void) {
  vec4 color = texture(uTexture, vTextureCoord);
  float brightness = color.a > 0.0 ? dot(color.rgb, vec3(1.0 / 3.0)) / color.a : 1.0;
  vec2 place = (uStepMatrix * vec3(vTextureCoord, 1.0)).xy;
  vec2 right = (uStepMatrix * vec3(uInputPixel.z, 0.0, 0.0)).xy;
  vec2 down = (uStepMatrix * vec3(0.0, uInputPixel.w, 0.0)).xy;
  float ink = 0.0;
  if (max(length(right), length(down)) < 1.5) {
    ink = inkAt(brightness, place);
  } else {
    for (int row = 0; row < 4; row++) {
      for (int column = 0; column < 4; column++) {
        vec2 part = (vec2(float(column), float(row)) - 1.5) / 4.0;
        ink += inkAt(brightness, place + part.x * right + part.y * down) / 16.0;
      }
    }
  }
  finalColor = vec4(vec3(ink) * color.a, color.a);
}
`;

/** A pattern of dots, which are larger where the picture is darker. It looks the same on the screen and in a job. */
export class DotFilter extends Filter {
  /**
   * The same object as in the uniform, so changing it in place is enough to reach the shader.
   */
  private readonly toSteps: Matrix;

  constructor(
    private readonly sprite: Sprite,
    private readonly storedSize: () => Size,
  ) {
    // Created before the call of super, as `this` can't be used until then.
    const toSteps = new Matrix();
    super({
      glProgram: GlProgram.from({ vertex: defaultFilterVert, fragment: FRAGMENT, name: 'dot-filter' }),
      resolution: 'inherit',
      resources: { dots: new UniformGroup({ uStepMatrix: { value: toSteps, type: 'mat3x3<f32>' } }) },
    });
    this.toSteps = toSteps;
  }

  override apply(system: FilterSystem, input: Texture, output: RenderSurface, clear: boolean): void {
    const size = this.storedSize();
    const step = dotStep(size);
    // From the filter's coordinates to shares of the sprite, then to steps: a picture of 1200 by
    // 600 pixels has a step of 2, so it spans 600 by 300.
    system.calculateSpriteMatrix(this.toSteps, this.sprite).scale(size.width / step, size.height / step);
    system.applyFilter(this, input, output, clear);
  }
}
