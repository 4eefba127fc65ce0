/*
 * Starts from the shared texts labelled "Marrels" and replaces three of them with versions that
 * also insert accessoriesConfig or reset U on request.
 */
import type { MarrelTemplates } from '../../../../series/marrel/config';
import { marrelTemplates } from '../../base/config/templates';

/**
 * The spread must stay first, or the shared texts would win. A change to the shared gCodeHead,
 * curveHead or curveTail doesn't reach this model.
 */
export const templates: MarrelTemplates = {
  ...marrelTemplates('Marrels'),

  gCodeHead: `
# Marrels HEAD
<%= gWorkInfo %>
<%= accessoriesConfig %>
M32X\${accel}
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

  curveHead: `
# Marrels HEAD
G0 F9600
<%= accessoriesConfig %>
# LASER_CYLINDER_CURVED_SURFACE must reset U
<% if(resetU) { %>
G0 U0
<% } %>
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
# Marrels CURVE
G0 S0
M3 S0
G0 Z0
# LASER_CYLINDER_CURVED_SURFACE must reset U
<% if(resetU) { %>
G0 U0
<% } %>
G0 X0 Y0
G0 F10000
G1 F10000
G4 P0.1
M6 P1
`,
};
