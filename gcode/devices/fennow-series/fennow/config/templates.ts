/*
 * Holds the program texts of one model, with a pair for the knife beside those for bitmaps and
 * vectors.
 */
import type { FennowTemplates } from '../../../../series/fennow/config';

/**
 * `isCutting` selects M3 over M4 in the vector head. In the tail, G90 precedes 'G0 U0' so that the
 * zero is an absolute position.
 */
export const templates: FennowTemplates = {
  bitmapHead: `# fennow BITMAP HEAD
G4 P0.1
M104 X2
G0 F9600
# motion_start
# motionConfig=\${motionConfig}
`,

  bitmapTail: `# fennow BITMAP TAIL
# motion_end
`,

  vectorHead: `# fennow VECTOR HEAD
G4 P0.1
M104 X0
\${isCutting?'M3 S1':'M4 S1'}
# motion_start
# motionConfig=\${motionConfig}
`,

  vectorTail: `# fennow VECTOR TAIL
# motion_end
`,

  knifeHead: `# fennow VECTOR KNIFE HEAD
G4 P0.1
G0 S0
M3 S0
M4 S0
`,

  knifeTail: `# fennow VECTOR KNIFE TAIL
# motion_end
`,

  gCodeHead: `# fennow HEAD
M140 S0
G0 X0 Y0
M4 S0
M19 S1
M18 S0
G0 F9600
`,

  gCodeTail: `# END
# fennow TAIL
G90
G0 S0
G0 U0
M3 S0
G0 F10000
G1 F10000
G4 P0.1
M6 P1
`,
};
