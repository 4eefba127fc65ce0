/** The screens that help when a machine can't be connected. */
export interface ConnectionHelp {
  /** Examines the machine that the device list has noted. */
  showConnectionTroubleshooting(): void;
  showConnectHelper(options?: { step?: number; onClose?: () => void }): void;
}

let installed: ConnectionHelp | undefined;

export function installConnectionHelp(help: ConnectionHelp): void {
  installed = help;
}

/** Nothing while there are no such screens: what would lead to them is left out then. */
export function connectionHelp(): ConnectionHelp | undefined {
  return installed;
}
