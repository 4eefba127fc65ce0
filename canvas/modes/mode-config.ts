/** How the canvas behaves during a sub-edit mode. */
export interface ModeConfig {
  enableAlign: boolean;
  enableBool: boolean;
  enableSelect: boolean;
  /** Whether the displays of the design can be pressed. */
  enableDisplayLayerInteractive: boolean;
  includeChildren?: boolean;
  excludeRecurseChildrenTypes?: readonly string[];
}

export const DEFAULT_MODE_CONFIG: ModeConfig = {
  enableAlign: true,
  enableBool: true,
  enableSelect: true,
  enableDisplayLayerInteractive: true,
};
