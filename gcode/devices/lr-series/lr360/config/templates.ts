/*
 * Holds the program texts of one model, written out in full instead of built with the base
 * functions.
 */
import type { GcodeTemplates } from '../../../../device-config';

/**
 * G104 and G105 enclose a repeated part and depend on the same test, so they must change together:
 * 3 gives 'G104 P3', and 1 gives neither. `startU` must not be negative, because the minus sign is
 * already in the text.
 */
export const templates: GcodeTemplates = {
  bitmapHead: `# LR360 BITMAP HEAD
# motion_start
\${useV2Repeat > 1 ? 'G104 P' + useV2Repeat : ''}
\${enableRelative ? 'G91' : 'G90'}
\${startY ? 'G0Y' + startY : ''}
\${lightModeCommand}
`,

  bitmapTail: `\${useV2Repeat > 1 ? 'G105' : ''}
# LR360 BITMAP TAIL
# motion_end
`,

  vectorHead: `
# LR360 VECTOR HEAD
# motion_start
\${useV2Repeat > 1 ? 'G104 P' + useV2Repeat : ''}
\${lightModeCommand}
G90
`,

  vectorTail: `\${useV2Repeat > 1 ? 'G105' : ''}
# LR360 VECTOR TAIL
# motion_end
`,

  gCodeHead: `
# LR360 HEAD
G0 F\${laserOffJumpSpeed}
M4 S0
G1 F180000
\${reset ? 'G0 X0 Y0' : 'M114 S1'}

\${uMultipleCommand}
<% if(isExpand) { %>
M110U1
M111S3
<% if(useUAxis) { %>
G100
<% } %>
<% if(isWalkBorder) { %>
M105A0B-3
G0 U-\${startU}
G101
<% } %>
<% if(!isWalkBorder) { %>
G0 X57.5
<% } %>
<% } %>
<% if(!isExpand) {%>
<% if(useUAxis) { %>
G100
<% } %>
<% } %>
<% if(useZAxis) {%>
G102
<% } %>
`,

  gCodeTail: `# END
# LR360 TAIL
<% if(reset) { %>
G0 U0
<% } %>
<% if(useUAxis) { %>
G101
<% } %>
G90
G0 S0
G1 F180000
M6 P1
`,
};
