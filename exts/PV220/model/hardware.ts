import type { ValueOf } from '@/common/value-set';

/** Which heads a printer has. */
export const UvSku = { SINGLE_UV: 0, DOUBLE_UV: 2, DOUBLE_UV_DTG: 3 } as const;
export type UvSku = ValueOf<typeof UvSku>;

/** The plate in the printer. */
export const PalletKind = { UNKNOWN: 0, BIG: 1, SMALL: 2, DTG: 3 } as const;
export type PalletKind = ValueOf<typeof PalletKind>;

export const MeshSize = { MESH_SIZE_BIG: 1, MESH_SIZE_SMALL: 2 } as const;
export type MeshSize = ValueOf<typeof MeshSize>;

/** The printable area of each mesh, in mm. */
export const meshFrameSize: Readonly<Record<MeshSize, { frameWidth: number; frameHeight: number }>> = {
  1: { frameWidth: 330, frameHeight: 420 },
  2: { frameWidth: 330, frameHeight: 122 },
};

export const HeadSelector = { ALL: 0, HEAD1: 1, HEAD2: 2 } as const;
export type HeadSelector = ValueOf<typeof HeadSelector>;

export const CleanKind = {
  NOZZLE: 'nozzle',
  FLASH: 'flash',
  STANDARD: 'standard',
  DEEP: 'deep',
  INITIALIZATION: 'initial_moisturizing',
  INITIAL_INK: 'initial_ink',
} as const;
export type CleanKind = ValueOf<typeof CleanKind>;

/** The state that a head reports. */
export const HeadState = { ABNORMAL: 0, AWAKE: 1, ASLEEP: 2 } as const;

/** A head sleeps in moisturizing liquid. */
export const MoisturizingSwitch = { SLEEP: 1, WAKE: 2 } as const;
export type MoisturizingSwitch = ValueOf<typeof MoisturizingSwitch>;

/** Results of moves and scans. */
export const DeviceResultCode = { SUCCESS: 0, FAILED: 1, LIGHT_PATH_POLLUTION: 2 } as const;
export type DeviceResultCode = ValueOf<typeof DeviceResultCode>;

// Attachments of the printer.

/** Content ids of the attachments' firmware. */
export const AttachmentFirmwareId = {
  ROTARY: 'Orvel-rotating-firmware',
  ROLLER: 'Orvel-roller-firmware',
  LAMINATOR: 'Orvel-laminator-firmware',
} as const;
export type AttachmentFirmwareId = ValueOf<typeof AttachmentFirmwareId>;

/** How the printer's firmware names them. */
export const attachmentContentIds: Readonly<Record<AttachmentFirmwareId, string>> = {
  'Orvel-rotating-firmware': 'RotatingParts',
  'Orvel-roller-firmware': 'RollMaterialStand',
  'Orvel-laminator-firmware': 'Laminator',
};

export interface AttachmentPart {
  partsId: string;
  num: string;
  status: string;
  name: { nameText: string };
}

const part = (partsId: string, num: string, nameText: string): AttachmentPart => ({
  partsId,
  num,
  status: '1',
  name: { nameText },
});

export const attachmentPartRecords: Readonly<Record<AttachmentFirmwareId, AttachmentPart>> = {
  'Orvel-rotating-firmware': part('101', '0', ' Rotate Attachment'),
  'Orvel-roller-firmware': part('102', '1', 'Roller Attachment'),
  'Orvel-laminator-firmware': part('103', '2', 'Laminator Attachment'),
};
