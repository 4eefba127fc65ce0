import type { MarrelTemplates } from '../../../../series/marrel/config';

/** The texts of the series; every model names itself in the comments. */
export const marrelTemplates = (label: string): MarrelTemplates => ({
  bitmapHead: `# ${label} BITMAP HEAD
G4 P0.1
M15 S\${airPumpValue}
\${enableRelative?'G90':''}
\${startY? 'G0 Y' + startY : ''}
\${enableRelative?'G91':''}
# motion_start
`,

  bitmapTail: `# ${label} BITMAP TAIL
# motion_end
`,

  vectorHead: `
# ${label} VECTOR HEAD
G4 P0.1
G90
M15 S\${airPumpValue}
# motion_start
`,

  vectorTail: `# ${label} VECTOR TAIL
# motion_end
`,

  gWorkInfo: `# WorkingInfo={"mode":"\${mode}"}
# WorkingInfo={"material":\${material}}
# WorkingInfo={"focalLen":\${focalLen}}
# WorkingInfo={"speed":\${speed}}
# WorkingInfo={"power":\${power}}
`,

  gCodeHead: `
# ${label} HEAD
<%= gWorkInfo %>
G0 F9600
G0 X0 Y0
<% if(isFeeder) { %>
G0 Y\${start.y}
<% } %>
M4 S0
G1 F1000
M19 S1
M18 S0
<% if(isFeeder) { %>
M32U1000
M35U160
<% } %>
`,

  gCodeTail: `# END
# ${label} TAIL
G90
G0 S0
M3 S0
G0 Z0
G0 X0 Y0
<% if(isFinishReset) { %>
G0 U0
<% } %>
G0 F10000
G1 F10000
G4 P0.1
M109 S0
M6 P1
`,

  curveHead: `
# ${label} HEAD
G0 F9600
G0 X0 Y0

M4 S0
G1 F1000
M19 S1
M18 S0

G4 P0.1
M104 X0

M15 S\${airPumpValue}

# motion_start
# motionConfig=\${motionConfig}
`,

  curveTail: `# motion_end

# END
G0 S0
M3 S0
G0 Z0
G0 X0 Y0
G0 F10000
G1 F10000
G4 P0.1
M6 P1
`,

  curveVector: `
# ${label} HEAD
G0 F9600
G0 X0 Y0

M4 S0
G1 F1000
M19 S1
M18 S0

G4 P0.1
M104 X0

M15 S\${airPumpValue}

# motion_start
# motionConfig=\${motionConfig}

\${motionCode}

# motion_end

G0 S0
M3 S0
G0 Z0
G0 X0 Y0
G0 F10000
G1 F10000
G4 P0.1
M6 P1
`,
});
