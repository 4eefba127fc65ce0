/*
 * Builds program texts for the series. Two functions make the head and tail around a model's label
 * and an optional insert, and `templates` uses them for LR320 and adds the bitmap and vector
 * parts. Head and tail belong together, as the tail reverses the head's moves.
 */
import type { GcodeTemplates } from '../../../../device-config';

/** The head of a program up to the last common line, whose line break is left to the model. */
export const programHead = (label: string, afterFrameMark = '') => `
# ${label} HEAD
G0 F\${laserOffJumpSpeed}
M4 S0
G1 F180000
\${reset}

\${isWalkBorder ? 'M114 S1': ''}${afterFrameMark}

\${uMultipleCommand}

<% if(useUAxis) { %>
G100 \${uSpeed ? 'F'+uSpeed : ''}
<% } %>

\${calibrationCommand}

<% if(zCompensation !== 0) { %>
G102
G91
G0Z\${zCompensation}F600
G103
G90
G0 F\${laserOffJumpSpeed}
<% } %>

<% if(useZAxis) {%>
G102
<% } %>`;

/**
 * Moves Z back by what the head added: a compensation of 2 gives 'G0Z2F600' there and 'G0Z-2F600'
 * here. That block leaves relative mode on, so the later G90 is needed.
 */
export const programTail = (label: string, beforeReset = '') => `# END
# ${label} TAIL
<% if(useUAxis) { %>
G0 U0
G101
<% } %>

<% if(zCompensation !== 0) { %>
G102
G91
G0Z\${-zCompensation}F600
G103
<% } %>

<% if(useZAxis) {%>
G103
<% } %>${beforeReset}

G90
G0 S0
G0 F180000
G1 F180000
M536 U0
M6 P1
`;

/**
 * A relative bitmap switches to G90 for the start position and then to G91, so `startY` is an
 * absolute coordinate.
 */
export const templates: GcodeTemplates = {
  bitmapHead: `# LR320 BITMAP HEAD
# motion_start
\${enableRelative ? 'G90' : ''}
\${startY ? 'G0Y' + startY : ''}
\${enableRelative ? 'G91' : ''}
\${isWalkBorder ? '' : 'G4M1'}
\${lightModeCommand}
\${frequency ? 'G0Q' + frequency : ''}
<% if(!isWalkBorder) { %>
G4M1
\${useDotMode ? 'M523P10':'M523P40'}
<% } %>
`,

  bitmapTail: `# LR320 BITMAP TAIL
# motion_end
`,

  vectorHead: `
# LR320 VECTOR HEAD
# motion_start
\${isWalkBorder ? '' : 'G4M1'}
\${lightModeCommand}
G90
\${frequency ? 'G0Q' + frequency : ''}
<% if(!isWalkBorder) { %>
G4M1
\${useDotMode ? 'M523P10':'M523P40'}
<% } %>
`,

  vectorTail: `# LR320 VECTOR TAIL
# motion_end
`,

  gCodeHead: `${programHead('LR320')}\n`,
  gCodeTail: programTail('LR320'),
};
