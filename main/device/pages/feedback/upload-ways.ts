/** How a photo or video comes into a report. */
export const AddFileWay = { CAMERA: 0, ALBUM: 1, SCAN: 6 } as const;
export type AddFileWay = (typeof AddFileWay)[keyof typeof AddFileWay];
