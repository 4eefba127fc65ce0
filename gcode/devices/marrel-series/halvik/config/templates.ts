/*
 * Holds the texts around bitmap, vector and whole jobs. The escaped placeholders stay literal
 * text, so nothing in them is evaluated when the module loads.
 */
import type { GcodeTemplates } from '../../../../device-config';

/**
 * In bitmapHead, G90 makes startY an absolute position; G91 then returns to relative moves.
 */
export const templates: GcodeTemplates = {
  bitmapHead: `# Halvik BITMAP HEAD
# motion_start

\${enableRelative?'G90':''}
\${startY? 'G0 Y' + startY : ''}
\${enableRelative?'G91':''}
G4 P0.1
M104 S0
M3 S1
M34 S1
M32 P125
M33 P10
`,

  bitmapTail: `# Halvik BITMAP TAIL
# motion_end
`,

  vectorHead: `
# Halvik VECTOR HEAD
# motion_start

G4 P0.1
M104 S0
M34 S0
M32 P10
M33 P10
`,

  vectorTail: `# Halvik VECTOR TAIL
# motion_end
M4 S0
G0
`,

  gCodeHead: `# Halvik HEAD
G0 F9600
G0 X0 Y0
M4 S0
G1 F9600
G4 P0.1
M104 S0
M34 S0
M32 P10
M33 P10
`,

  gCodeTail: `# END
# Halvik TAIL
G90
M4 S0
G4 P0.1
M34 S0
G0 S0
G0 U0
G0 F9600
G1 F9600
M6 P1
`,
};
