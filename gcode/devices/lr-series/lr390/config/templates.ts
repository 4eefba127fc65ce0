import type { GcodeTemplates } from '../../../../device-config';
import { programHead, programTail } from '../../base/config/templates';

/** A command for frames on hardware with the pass-through mode. */
const passThrough = (command: string) => `<% if(isPassThrough) { %>
${command}<% } %>`;

/** The texts of both LR390 editions, which name themselves in the comments. */
export const lr390Templates = (label: string): GcodeTemplates => ({
  bitmapHead: `# ${label} BITMAP HEAD
# motion_start
\${useV2Repeat > 1 ? 'G104 P' + useV2Repeat : ''}
\${enableRelative ? 'G90' : ''}
\${startY ? 'G0Y' + startY : ''}
\${enableRelative ? 'G91' : ''}
\${isWalkBorder ? '' : 'G4P1'}
\${lightModeCommand}
\${frequency ? 'G0Q' + frequency : ''}
<% if(!isWalkBorder) { %>
G4P1
\${useDotMode ? 'M523P10' : 'M523P40'}
<% } %>
`,

  bitmapTail: `\${useV2Repeat > 1 ? 'G105' : ''}
# ${label} BITMAP TAIL
# motion_end
`,

  vectorHead: `
# ${label} VECTOR HEAD
# motion_start
\${useV2Repeat > 1 ? 'G104 P' + useV2Repeat : ''}
\${isWalkBorder ? '' : 'G4P1'}
\${lightModeCommand}
G90
\${frequency ? 'G0Q' + frequency : ''}
<% if(!isWalkBorder) { %>
G4P1
\${useDotMode ? 'M523P10':'M523P40'}
<% } %>
`,

  vectorTail: `\${useV2Repeat > 1 ? 'G105' : ''}
# ${label} VECTOR TAIL
# motion_end
`,

  gCodeHead: programHead(label, passThrough('M599 S1')),
  gCodeTail: programTail(label, passThrough('M599 S0')),
});

/** Tells the machine whether the outline is longer than 50 mm. */
export const FRAMING_LENGTH = `

<% if(isWalkBorder) { %>
\${lengthFifty ? 'M542 S1' : 'M542 S0'}
<% } %>
`;
