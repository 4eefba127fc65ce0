import { defaultFilterVert, Filter, GlProgram } from 'pixi.js';

/** Premultiplied colours come in and go out. */
const FRAGMENT = `
in vec2 vTextureCoord;
out vec4 finalColor;

uniform sampler2D uTexture;
uniform highp vec4 uInputSize;

void main(void) {
  vec4 color = texture(uTexture, vTextureCoord);
  float brightness = color.a > 0.0 ? dot(color.rgb, vec3(1.0 / 3.0)) / color.a : 1.0;
  vec2 pixel = vTextureCoord * uInputSize.xy;
  float dots = sin(pixel.x) * sin(pixel.y) * 4.0;
  float ink = clamp(brightness * 10.0 - 5.0 + dots, 0.0, 1.0);
  finalColor = vec4(vec3(ink) * color.a, color.a);
}
`;

/** A screen of dots, larger where the picture is darker, as fine as the display's own pixels. */
export class DotFilter extends Filter {
  constructor() {
    super({
      glProgram: GlProgram.from({ vertex: defaultFilterVert, fragment: FRAGMENT, name: 'dot-filter' }),
      resources: {},
    });
  }
}
