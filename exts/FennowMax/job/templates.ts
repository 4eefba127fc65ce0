const AIR_ASSIST = "airAssistGear === 0 || airAssistGear ? 'M15 S' + airAssistGear : ''";
const GEAR = "gear ? 'M15 S' + gear : ''";

const elementHead = (name: string, condition = '') => `# FENNOW MAX ${name} HEAD
# motion_start
\${accessoriesConfig}
\${${condition}${AIR_ASSIST}}
M4010 S1
M204 V0
\${shakeHeadConfig}
\${${condition}${GEAR}}
`;

const elementTail = (name: string) => `# FENNOW MAX ${name} TAIL
\${shakeTailConfig}
# motion_end
# blockConfig={"useOffset":false}
`;

/** The lines around a program, and around each of its elements. A line whose value is missing stays as an empty line. */
export const templates = {
  gCodeHead: `# FENNOW MAX HEAD
G0 F9600
M4 S0
M19 S1
M18 S0
G90
G0 Z0
`,
  gCodeTail: `# FENNOW MAX TAIL
G90
G0 S0
M3 S0
G0 F10000
G1 F10000
G0 Z0
G0 U0
G0 W0
G0 X\${originPoint.x} Y\${originPoint.y}
G4 P0.1
M109 S0
M6
`,
  bitmapHead: elementHead('BITMAP'),
  bitmapTail: elementTail('BITMAP'),
  // A frame burns nothing that would need air.
  laserVectorHead: elementHead('LASER VECTOR', "isWalkBorder ? '' : "),
  laserVectorTail: elementTail('LASER VECTOR'),
};
