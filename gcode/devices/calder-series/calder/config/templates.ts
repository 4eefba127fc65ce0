import type { GcodeTemplates } from '../../../../device-config';

/** The texts of all models of the series, which name themselves in the comments. */
export const calderTemplates = (label: string, programLabel = label): GcodeTemplates => ({
  bitmapHead: `# ${label} BITMAP HEAD
\${isContinuousLight ? 'M4': ''}
# motion_start
`,

  bitmapTail: `# ${label} BITMAP TAIL
# motion_end
`,

  vectorHead: `
# ${label} VECTOR HEAD
\${isContinuousLight ? 'M3': ''}
# motion_start
G90
`,

  vectorTail: `# ${label} VECTOR TAIL
# motion_end
`,

  gCodeHead: `# ${programLabel} HEAD
M17 S1
M207 \${ isWalkBorder ? 'S0':'S1'}
M106 \${crossCommand}
M205 X\${width} Y\${height}
\${typeCommand}
\${isProcessStartPoint ? 'G90' : 'G92 X' + startPoint.x + 'Y'+ startPoint.y}
G0 F9600
G1 F1000
`,

  gCodeTail: `# END
# ${programLabel} TAIL
G90
\${isProcessStartPoint ? '' : 'G0 X' + startPoint.x + 'Y'+ startPoint.y}
M18
\${needFire ? 'M9 S'+ lowLightPower + ' N9007199254740991':''}
\${isNeedBackOrigin ? 'M28' : ''}
`,
});
