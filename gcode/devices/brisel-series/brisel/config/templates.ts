/*
 * Holds the program texts of one model: the frame of a whole program, the frames of its bitmap and
 * vector parts, and separate texts for curves. The backslash before each placeholder stops
 * JavaScript from filling it here, so that it reaches the template compiler intact, as do the `<%
 * %>` conditions.
 */
import type { BriselTemplates } from '../../../../series/brisel/config';

/**
 * Gear 0 is a valid value, hence the extra test: 0 gives 'M15 S0', while an undefined gear gives
 * an empty line. `startY` has no such test, so 0 leaves its move out. `curveVector` holds head,
 * motion and tail in one text, with the motion put in through `motionCode`.
 */
export const templates: BriselTemplates = {
  bitmapHead: `# BX4 BITMAP START
\${powerMode}
\${!isWalkBorder && (gear|| gear===0) ? 'M15 S'+gear: ''}
\${enableRelative?'G90':''}
\${startY? 'G0 Y' + startY : ''}
`,

  bitmapTail: `# motion_end
# BX4 BITMAP END
`,

  vectorHead: `# VECTOR START
G90
\${powerMode}
\${!isWalkBorder && (gear|| gear===0) ? 'M15 S'+gear: ''}
`,

  vectorTail: `# motion_end
# VECTOR TAIL
`,

  gCodeHead: `# BX4 HEAD
M110 X1 Y1 Z1
M109 \${isOpenCross ? 'S0' : 'S1'}
<% if(!useUAxis) {%>
M223 X\${size.w} Y\${size.h}
<%}%>
\${!isWalkBorder ? 'M7S1': 'M7S0'}
M96 \${isOpenCross ? 'S1' : 'S0'}
G90
G0Z0
G92 U0
M32 X\${xAxisAcceleration}
<% if(useUAxis) {%>
\${uMultipleCommand}
<%}%>
G0X\${originPoint.x}Y\${originPoint.y}
<% if(isFeeder) { %>
G0 Y\${start.y}
M32U1000
M35U160
<% } %>
G0 F9600
\${accessoriesConfig}
G1 F1000
`,

  gCodeTail: `G90
G0X\${originPoint.x}Y\${originPoint.y}
<% if(UAxisShouldBack) { %>
G0 U0
<% } %>
# END
G0Z0
\${accessoriesConfig}
# END
M6
# BX4 TAIL
`,

  curveHead: `# BX4 HEAD
M110 X1 Y1 Z1
M109 S1
M7 S1
M96 S0
G90
G0 F9600
G1 F1000
G0Z0
<% if(position) {%>
G0X\${position.x}Y\${position.y}
<%}%>
\${accessoriesConfig}
# motion_start
\${(gear|| gear===0) ? 'M15 S'+gear: ''}
`,

  curveTail: `# motion_end

G90
G0X\${position.x}Y\${position.y}
\${accessoriesConfig}
G0 Z0
M5
M6
`,

  curveVector: `
# BX4 HEAD
M110 X1 Y1 Z1
M109 S1
M7 S1
M96 S0
G90
G0 F9600
G1 F1000
G0Z0
# motion_start
# motionConfig=\${motionConfig}
\${(gear|| gear===0) ? 'M15 S'+gear: ''}
\${motionCode}

# motion_end

G90
G0X\${position.x}Y\${position.y}
G0 Z0
M5
M6
`,
};
